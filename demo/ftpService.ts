import { once } from "node:events";
import { type AddressInfo, createServer, type Server, type Socket } from "node:net";
import { posix } from "node:path";
import { pipeline } from "node:stream/promises";
import { type FileAreaEntry, listFileArea, publicOwner } from "./fileArea.ts";
import type { FileStore } from "./files.ts";
import type { Hub } from "./hub.ts";
import { takeToken } from "./session.ts";

export interface FtpService {
  port: number;
  close(): Promise<void>;
}

/** Read-only FTP access to the server's file area: a public folder, and one for each person. */
export async function startFtpService(hub: Hub, files: FileStore, port: number, host: string): Promise<FtpService> {
  const sockets = new Set<Socket>();
  const server = createServer((socket) => {
    sockets.add(socket.on("close", () => sockets.delete(socket)));
    new FtpSession(hub, files, socket, host);
  });
  server.listen(port, host);
  await once(server, "listening");
  return {
    port: (server.address() as AddressInfo).port,
    async close() {
      const closed = once(server, "close");
      server.close();
      for (const socket of sockets) socket.destroy();
      await closed;
    },
  };
}

/** Returns the owner of the folder that a token opens, or undefined if the user had no right to this token. */
function ownerOf(place: string, uin: number): number | undefined {
  const [, kind, first, second] =
    place.match(/^ftp_(public|personal|user_folder_read_only)_token_(\d+)(?:_(\d+))?$/) ?? [];
  if (Number(second ?? first) !== uin) return undefined;
  return kind === "public" ? publicOwner : Number(first);
}

/** An FTP connection. Its password is a token from the chat server, and its user name is what the token is for. */
class FtpSession {
  private readonly hub: Hub;
  private readonly files: FileStore;
  private readonly socket: Socket;
  private readonly host: string;
  private place = "";
  private owner: number | undefined;
  private folder = "/";
  private text = "";
  private work = Promise.resolve();
  private dataServer: Server | undefined;
  private data: Socket | undefined;

  constructor(hub: Hub, files: FileStore, socket: Socket, host: string) {
    this.hub = hub;
    this.files = files;
    this.socket = socket;
    this.host = host;
    socket.setEncoding("utf8");
    socket.on("error", () => {});
    socket.on("close", () => this.closeDataPort());
    socket.on("data", (chunk) => this.read(String(chunk)));
    this.reply("220 Orvane demo");
  }

  private reply(line: string): void {
    if (this.socket.writable) this.socket.write(`${line}\r\n`);
  }

  private read(chunk: string): void {
    const lines = (this.text + chunk).split("\r\n");
    this.text = lines.pop() ?? "";
    for (const line of lines) {
      const [, word = "", argument = ""] = line.match(/^(\S*) ?(.*)$/) ?? [];
      // Stops the transfer at once, as it precedes this command in the queue.
      if (word.toUpperCase() === "ABOR") this.data?.destroy();
      this.work = this.work
        .then(() => this.run(word.toUpperCase(), argument))
        .catch((error) => {
          this.hub.log(`file area: ${error}`);
          this.reply("451 Something went wrong");
        });
    }
  }

  private async run(command: string, argument: string): Promise<void> {
    if (command === "USER") {
      this.place = argument;
      this.reply("331 The token, please");
    } else if (command === "PASS") {
      const token = takeToken(this.hub.store, argument, this.socket.remoteAddress);
      this.owner = token?.place === this.place ? ownerOf(token.place, token.uin) : undefined;
      this.reply(this.owner === undefined ? "530 This token opens nothing here" : "230 Come in");
    } else if (["CLNT", "OPTS", "TYPE", "NOOP"].includes(command)) {
      this.reply("200 OK");
    } else if (command === "QUIT") {
      this.socket.end("221 Goodbye\r\n");
    } else if (this.owner === undefined) {
      this.reply("530 Log in first");
    } else {
      await this.serve(command, argument, this.owner);
    }
  }

  private async serve(command: string, argument: string, owner: number): Promise<void> {
    const path = posix.resolve(this.folder, argument);
    if (command === "PWD") {
      this.reply(`257 "${this.folder}"`);
    } else if (command === "CWD") {
      const folder = path.endsWith("/") ? path : `${path}/`;
      const isThere = listFileArea(this.hub.store, owner, folder) !== undefined;
      if (isThere) this.folder = folder;
      this.reply(isThere ? "250 Here you are" : "550 There is no such folder");
    } else if (command === "EPSV" || command === "PASV") {
      const port = await this.openDataPort();
      const bytes = `${this.host.replaceAll(".", ",")},${port >> 8},${port & 255}`;
      this.reply(command === "EPSV" ? `229 Come here (|||${port}|)` : `227 Come here (${bytes})`);
    } else if (command === "LIST") {
      const lines = (listFileArea(this.hub.store, owner, this.folder) ?? []).map(listLine);
      await this.send((data) => {
        data.end(lines.join(""));
        return once(data, "close");
      });
    } else if (command === "RETR") {
      const at = path.lastIndexOf("/") + 1;
      const entry = listFileArea(this.hub.store, owner, path.slice(0, at))?.find(({ name }) => name === path.slice(at));
      if (entry?.hash) await this.send((data) => pipeline(this.files.read(entry.hash ?? ""), data));
      else this.reply("550 There is no such file");
    } else if (command === "ABOR") {
      this.reply("226 Stopped");
    } else {
      this.reply("502 Not here");
    }
  }

  private async openDataPort(): Promise<number> {
    this.closeDataPort();
    const dataServer = createServer({ highWaterMark: 1 << 20 }, (socket) => {
      this.data = socket.on("error", () => {});
      dataServer.close();
    });
    this.dataServer = dataServer.listen(0, this.host);
    await once(dataServer, "listening");
    return (dataServer.address() as AddressInfo).port;
  }

  private closeDataPort(): void {
    this.dataServer?.close();
    this.data?.destroy();
    this.data = undefined;
  }

  private async send(work: (data: Socket) => Promise<unknown>): Promise<void> {
    if (!this.data && this.dataServer?.listening) await once(this.dataServer, "connection");
    if (!this.data) return this.reply("425 Ask for a port first");
    this.reply("150 Here it comes");
    try {
      await work(this.data);
      this.reply("226 That is all");
    } catch {
      this.reply("426 It broke off");
    } finally {
      this.closeDataPort();
    }
  }
}

const months = ["Jan", "Feb", "Mar", "Apr", "May", "Jun", "Jul", "Aug", "Sep", "Oct", "Nov", "Dec"];

/** Formats an entry like "ls -l", which all FTP clients understand. */
function listLine({ name, size, time, hash }: FileAreaEntry): string {
  const date = new Date(time);
  const day = `${months[date.getMonth()]} ${String(date.getDate()).padStart(2)} ${date.getFullYear()}`;
  return `${hash ? "-" : "d"}r--r--r-- 1 orvane orvane ${size} ${day} ${name}\r\n`;
}
