import { createReadStream } from "node:fs";
import { Readable } from "node:stream";
import { setTimeout as wait } from "node:timers/promises";
import type { Client } from "basic-ftp";
import type { FtpEntry, Numeric } from "../client/modules/cmd/channelRecords.ts";
import { log, logLevel } from "./quorlConsole.ts";
import { writeAtomically } from "./tools/atomicWrite.ts";
import { bufferFor } from "./tools/webRequest.ts";

export interface FtpLogin {
  host: string;
  port: Numeric;
  login: string;
  pwd: string;
}

/** Called with the number of bytes of the current file that have been transferred so far. */
export type OnBytes = (bytes: number) => void;

/** Servers close connections that are idle for some minutes. */
const keepAliveIntervalMs = 30_000;
const abortTimeoutMs = 2000;
const maxLoggedLength = 500;

/** Connects and logs in. Rejects with the server's message if the server refuses. */
export async function CreateFtpConnection({ host, port, login, pwd }: FtpLogin): Promise<FtpConnection> {
  const { Client } = await import("basic-ftp");
  const client = new Client();
  // The library hides the password in its log texts.
  client.ftp.log = (text) => log(`FTP ${text.trimEnd().slice(0, maxLoggedLength)}`, logLevel.L_Extended);
  client.availableListCommands = ["LIST"];
  // Gives a failed data connection a code of its own, whose text names the firewall as the likely cause.
  const { prepareTransfer } = client;
  client.prepareTransfer = (ftp) =>
    prepareTransfer(ftp).catch((failure) => {
      throw client.closed ? failure : Object.assign(failure, { code: "NO_DATA_CONNECTION" });
    });
  try {
    await client.connect(host, Number(port));
    await client.login(login, pwd);
    for (const command of ["CLNT Orvane", "OPTS UTF8 ON", "TYPE I"]) await client.sendIgnoringError(command);
  } catch (failure) {
    client.close();
    throw failure;
  }
  return new FtpConnection(client);
}

/** A logged-in connection to an FTP server. Runs one operation at a time. */
export class FtpConnection {
  readonly #client: Client;
  readonly #keepAlive: NodeJS.Timeout;
  #work: Promise<unknown> = Promise.resolve();
  #isBusy = false;
  #aborted: Promise<void> | undefined;

  constructor(client: Client) {
    this.#client = client;
    // Sent only while the connection is idle: a command during a transfer would end the connection.
    this.#keepAlive = setInterval(() => {
      if (client.closed) clearInterval(this.#keepAlive);
      else if (!this.#isBusy) this.#enqueue(() => client.sendIgnoringError("NOOP")).catch(() => {});
    }, keepAliveIntervalMs).unref();
  }

  checkLogin(): boolean {
    return !this.#client.closed;
  }

  /** Returns the entries of a folder. Rejects if there is no such folder. */
  fileList(path: string): Promise<FtpEntry[]> {
    return this.#enqueue(async () => {
      await this.#client.send(`CWD ${path}`);
      const entries = await this.#client.list();
      return entries.map(({ name, size, isDirectory, rawModifiedAt }) => ({
        type: isDirectory ? 1 : 0,
        name,
        size,
        time: rawModifiedAt,
      }));
    });
  }

  /** Downloads a file and writes it atomically. Resolves to false if the download was aborted. */
  download(remotePath: string, localPath: string, onBytes: OnBytes): Promise<boolean> {
    return this.#transfer(onBytes, async () => {
      try {
        await writeAtomically(localPath, async (file) => {
          await this.#client.downloadTo(file, remotePath);
          if (this.#aborted) throw new Error("Download aborted");
        });
        return true;
      } catch (failure) {
        if (this.#aborted) return false;
        throw failure;
      }
    });
  }

  /** Uploads the first `size` bytes of a file. Rejects if the file has become shorter. */
  upload(localPath: string, remotePath: string, size: number, onBytes: OnBytes): Promise<void> {
    return this.#transfer(onBytes, async () => {
      if (!size) return void (await this.#client.uploadFrom(Readable.from([]), remotePath));
      const file = createReadStream(localPath, { highWaterMark: bufferFor(size), end: size - 1 });
      await this.#client.uploadFrom(file, remotePath);
      if (file.bytesRead < size) throw new Error(`"${localPath}" has become shorter while it was sent`);
    });
  }

  async md(path: string): Promise<void> {
    await this.#enqueue(() => this.#client.send(`MKD ${path}`));
  }

  /** Aborts a running download. The connection stays usable. */
  abort(): void {
    if (!this.#isBusy || this.#aborted) return;
    this.#aborted = this.#sendAbort();
  }

  close(): void {
    clearInterval(this.#keepAlive);
    this.#client.close();
  }

  /** Sends QUIT unless an operation is running, and closes the connection. */
  async quit(): Promise<void> {
    if (!this.#isBusy && this.checkLogin()) await this.#client.sendIgnoringError("QUIT").catch(() => {});
    this.close();
  }

  #enqueue<T>(task: () => Promise<T>): Promise<T> {
    const result = this.#work.then(async () => {
      this.#isBusy = true;
      try {
        return await task();
      } catch (failure) {
        // If the server closes the connection, the library throws an error without a system error code.
        const { code = "0" } = failure as NodeJS.ErrnoException;
        throw this.#client.closed && code === "0" ? Object.assign(failure as Error, { code: "ECONNRESET" }) : failure;
      } finally {
        await this.#aborted;
        this.#aborted = undefined;
        this.#isBusy = false;
      }
    });
    this.#work = result.catch(() => {});
    return result;
  }

  #transfer<T>(onBytes: OnBytes, task: () => Promise<T>): Promise<T> {
    return this.#enqueue(async () => {
      this.#client.trackProgress(({ type, bytes }) => type !== "list" && onBytes(bytes));
      try {
        return await task();
      } finally {
        this.#client.trackProgress();
      }
    });
  }

  /**
   * Sends ABOR and waits for both replies of the server, one for the transfer and one for the command. Otherwise the
   * next command would get the wrong reply.
   */
  async #sendAbort(): Promise<void> {
    const { socket } = this.#client.ftp;
    const { promise: answered, resolve } = Promise.withResolvers<boolean>();
    let answers = "";
    const count = (text: Buffer | string): void => {
      answers += text;
      if ((answers.match(/^[2-5]\d\d /gm) ?? []).length > 1) resolve(true);
    };
    socket.on("data", count);
    socket.write("ABOR\r\n");
    if (!(await Promise.race([answered, wait(abortTimeoutMs, false)]))) this.close();
    socket.off("data", count);
  }
}
