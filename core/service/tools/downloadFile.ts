import { CMD } from "../../client/modules/cmd/cmd.ts";
import { RandomHash } from "../crypto.ts";
import type { SendToPage } from "../host/handlers.ts";
import { causeText, ovError } from "../textTables.ts";
import { type ExpectedContent, type FetchedFile, FileNotFound, fetchFile } from "./fetchFile.ts";
import { progressInfo, Throttle } from "./progress.ts";

/** One download as the user sees it: a file, or all files of a bundle. */
export interface Transfer {
  readonly rayID: string;
  /** Aborted when the user cancels. */
  readonly signal: AbortSignal;
}

/** The downloads of a window. Each reports its start, its progress and, exactly once, its end to the page. */
export class Downloads {
  readonly #send: SendToPage;
  readonly #running = new Map<string, AbortController>();

  constructor(send: SendToPage) {
    this.#send = send;
  }

  /** Downloads a file to `path`. Returns undefined if the user cancels. */
  download(
    url: string | undefined,
    path: string,
    owner?: string,
    expected?: ExpectedContent,
  ): Promise<FetchedFile | undefined> {
    return this.run(path, owner, async (transfer) => {
      const { rayID } = transfer;
      const progress = new Throttle(([done, total]: [number, number | undefined]) =>
        this.#send(CMD.ec_file_download_progress, { ...progressInfo(path, done, total), url: url ?? "", rayID }),
      );
      try {
        return await this.fetch(url, path, transfer, (...state) => progress.put(state), expected);
      } finally {
        progress.stop();
      }
    });
  }

  /** Runs one transfer and reports its start and end to the page. Returns undefined if the user cancels. */
  async run<Result>(
    path: string,
    owner: string | undefined,
    work: (transfer: Transfer) => Promise<Result>,
  ): Promise<Result | undefined> {
    const rayID = RandomHash(10);
    const abort = new AbortController();
    this.#running.set(rayID, abort);
    this.#send(CMD.ec_file_download_start, [rayID, "http", path, owner]);
    try {
      const result = await work({ rayID, signal: abort.signal });
      this.#send(CMD.ec_file_download_complete, rayID);
      return result;
    } catch (failure) {
      if (abort.signal.aborted) {
        this.#send(CMD.ec_file_download_aborted, rayID);
        return undefined;
      }
      this.reportFailure(causeText(failure), rayID);
      throw failure;
    } finally {
      this.#running.delete(rayID);
    }
  }

  /** Downloads one file of a transfer. */
  async fetch(
    url: string | undefined,
    path: string,
    { signal }: Transfer,
    onProgress: (done: number, total: number | undefined) => void,
    expected?: ExpectedContent,
  ): Promise<FetchedFile> {
    if (!url) throw new Error("Download session is not ready");
    try {
      return await fetchFile(url, path, { ...expected, signal, onProgress });
    } catch (failure) {
      if (failure instanceof FileNotFound) this.#send(CMD.ec_file_download_file_not_found, url);
      throw failure;
    }
  }

  /** Cancels a transfer, by default the latest one. */
  abortDownload(rayID = [...this.#running.keys()].at(-1)): void {
    this.#running.get(rayID ?? "")?.abort();
  }

  reportFailure(cause: string, rayID = ""): void {
    const params = [cause, rayID];
    const code = CMD.errHost.eFileDownload;
    this.#send(CMD.ec_error, { code, msg: ovError(code, params), params });
  }
}
