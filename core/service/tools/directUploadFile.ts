import { setTimeout as wait } from "node:timers/promises";
import type { DirectAcceptance, DirectFile, DirectTransfer } from "../../client/modules/cmd/channelRecords.ts";
import { type ClientCommandCode, CMD } from "../../client/modules/cmd/cmd.ts";
import { HostRefusal, type SendToPage } from "../host/handlers.ts";
import { CreateFtpConnection, type FtpConnection } from "../ovFtpClient.ts";
import { format_size } from "../text.ts";
import { makeOffer } from "./directOffer.ts";
import { checkInterfaces } from "./findPeer.ts";
import { percentOf } from "./progress.ts";

/** Sends a command to the chat server, which forwards it to the other user. */
export type TellServer = (code: ClientCommandCode, ...args: (string | number)[]) => void;

const reportIntervalMs = 500;
/** Lets the peer's client read the last replies before the connection closes. */
const closeDelayMs = 50;

/**
 * Sends files directly to another user of the chat server. There is one transfer at a time: first offered, then
 * accepted by the peer, then in progress.
 */
export class DirectUpload {
  readonly #tellServer: TellServer;
  readonly #send: SendToPage;
  #transfer: DirectTransfer | undefined;
  /** The latest chosen paths, while their folders are being read. */
  #chosen: readonly string[] | undefined;
  /** Set while files are being sent. */
  #connection: Promise<FtpConnection> | undefined;

  constructor(tellServer: TellServer, send: SendToPage) {
    this.#tellServer = tellServer;
    this.#send = send;
  }

  get isUnderWay(): boolean {
    return this.#connection !== undefined;
  }

  /** Offers files and folders to a user. Replaces an offer that hasn't been accepted yet. */
  async offer(UIN: number, myUIN: number, paths: string[]): Promise<void> {
    this.#chosen = paths;
    const { List, ...files } = await makeOffer(paths);
    // Reading large folders takes long: meanwhile the user may have chosen other files or logged out.
    if (this.#chosen !== paths) return;
    if (this.isUnderWay) throw new Error("Other uploading was started");
    const { FilesCount, FilesSize, FilesList } = files;
    const filesPath = paths[0]!.replace(/[\\/][^\\/]*$/, "");
    const replaced = this.#transfer?.UIN;
    if (replaced && replaced !== UIN) this.#tellServer(CMD.cs_files_transfer_request_abort, replaced);
    this.#transfer = { UIN, FilesCount, FilesSize, Desc: "", FilesList, myUIN, filesPath };
    this.#tellServer(CMD.cs_files_request_transfer, JSON.stringify({ UIN, FilesCount, FilesSize, Desc: "", List }));
    this.#send(CMD.ec_file_direct_upload_start, this.#transfer);
  }

  /** Sends the offered files. Ignored unless it comes from the user who got the offer. */
  async start({ UIN, Interfaces, Port }: DirectAcceptance): Promise<void> {
    const transfer = this.#transfer;
    if (!transfer || this.isUnderWay || Number(UIN) !== Number(transfer.UIN)) return;
    const { myUIN } = transfer;
    const isCurrent = (): boolean => this.#transfer === transfer;
    this.#connection = checkInterfaces(String(Interfaces).split(","), Number(Port), Number(myUIN)).then((host) =>
      CreateFtpConnection({ host, port: Port, login: `${myUIN}`, pwd: `${myUIN}` }),
    );
    try {
      const connection = await this.#connection;
      if (isCurrent()) await this.#sendFiles(transfer, connection, isCurrent);
      connection.close();
      if (!isCurrent()) return;
      this.#tellServer(CMD.cs_files_success_recieved, transfer.UIN);
      this.#send(CMD.ec_file_direct_upload_complete, transfer);
      this.abort();
    } catch (failure) {
      // The user or the peer has aborted the transfer, so there is no error to report.
      if (!isCurrent()) return;
      this.abort();
      this.#tellServer(CMD.cs_files_transfer_abort, transfer.UIN);
      const isPeerGone = ["ECONNRESET", "EPIPE"].includes((failure as NodeJS.ErrnoException).code ?? "");
      throw isPeerGone ? new HostRefusal(CMD.errHost.eFtpNotConnected) : failure;
    }
  }

  /** Drops the current transfer and closes its connection. */
  abort(): void {
    this.#connection?.then((connection) => connection.close()).catch(() => {});
    this.#connection = undefined;
    this.#transfer = undefined;
    this.#chosen = undefined;
  }

  async #sendFiles(transfer: DirectTransfer, connection: FtpConnection, isCurrent: () => boolean): Promise<void> {
    const progress = new Progress(transfer, this.#tellServer, this.#send);
    for (const file of transfer.FilesList) {
      if (!isCurrent()) return;
      if (file.dir) await connection.md(file.filePath);
      else await connection.upload(file.fileName, file.filePath, file.size, progress.onBytes);
      if (file.dir || !isCurrent()) continue;
      file.sended = true;
      this.#tellServer(CMD.cs_files_internal_sended_ok_idx, transfer.UIN, file.idx);
      progress.onFileSent(file);
    }
    progress.report(true);
    await wait(closeDelayMs);
  }
}

/** Reports the progress of a transfer: to the page twice a second, to the peer half as often. */
class Progress {
  readonly #transfer: DirectTransfer;
  readonly #tellServer: TellServer;
  readonly #send: SendToPage;
  readonly #begin = Date.now();
  #filesDone = 0;
  #bytesDone = 0;
  #current = 0;
  #speed = 0;
  #reports = 0;
  #lastReport = 0;

  constructor(transfer: DirectTransfer, tellServer: TellServer, send: SendToPage) {
    this.#transfer = transfer;
    this.#tellServer = tellServer;
    this.#send = send;
  }

  /** Called with the number of bytes of the current file that have been sent. */
  readonly onBytes = (bytes: number): void => {
    this.#current = bytes;
    if (Date.now() - this.#lastReport >= reportIntervalMs) this.report(false);
  };

  onFileSent(file: DirectFile): void {
    this.#filesDone++;
    this.#bytesDone += file.size;
    this.#current = 0;
  }

  report(isLast: boolean): void {
    const { UIN, FilesCount, FilesSize } = this.#transfer;
    const sent = this.#bytesDone + this.#current;
    const seconds = Math.round((Date.now() - this.#begin) / 1000) || 1;
    const percent = percentOf(sent, FilesSize);
    this.#speed = Math.round((this.#speed + sent / seconds) / 2);
    this.#lastReport = Date.now();
    const [size, text] = [format_size(FilesSize), format_size(sent)];
    this.#send(CMD.ec_file_direct_upload_progress, { percent, size, text, name: "" });
    if (this.#reports++ % 2 && !isLast) return;
    const counts = [percent, FilesSize, this.#filesDone, FilesCount, this.#speed, sent];
    this.#tellServer(CMD.cs_files_transfer_progress, UIN, ...counts);
  }
}
