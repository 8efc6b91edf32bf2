/**
 * Sends many files as one message (a "bundle"): asks the server which files it lacks, uploads those, and then sends the
 * message that lists all of them.
 */

import { ovConst } from "../../../source/service/ovConst.ts";
import { text } from "../../../source/ui/texts.ts";
import type { BundleFile, BundleRecord } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { serverTimeoutMs } from "../../cmd/serverTimeout.ts";
import { flag, hash, number, readRecord, text as textOf } from "../other/fields.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";
import { sizeOf } from "./bundleSources.ts";
import { retryUntilAnswered } from "./fileRequests.ts";
import { buildBundleFiles, type Collected } from "./ovBundleFilesAssembler.ts";
import type { TaskOptions } from "./ovFileUploading.ts";

export interface BundleProgress {
  stage: "hash" | "upload";
  done: number;
  total: number;
}

/** Enough retries for a lost connection, which takes up to a minute and a half to be detected and restored. */
const maxAttempts = 7;

export class BundleSender {
  readonly #root: RootScope;
  readonly #timeoutMs: number;
  /** The responses come in order, so only one request is in flight at a time. */
  #lastRequest: Promise<unknown> = Promise.resolve();
  /** Callbacks for the pending responses, by bundle ID. */
  readonly #callbacks = new Map<string, (answer: Record<string, unknown>) => void>();

  constructor(root: RootScope, timeoutMs = serverTimeoutMs) {
    this.#root = root;
    this.#timeoutMs = timeoutMs;
  }

  /**
   * Sends a bundle to a dialog, such as "UIN-12" or "UID-3". Fails with an error text for the user if nothing was sent.
   * Files that could not be uploaded are marked as failed in the message.
   */
  async send(
    collected: Collected,
    dialog: string,
    onProgress: (progress: BundleProgress) => void,
    signal: AbortSignal,
    origin?: string,
  ): Promise<void> {
    const bundle = buildBundleFiles(collected);
    // Empty files have no content to upload.
    const filled = bundle.Files.filter(({ Size }) => Size > 0);
    const runStage = async <Result>(
      stage: BundleProgress["stage"],
      files: readonly BundleFile[],
      start: (work: TaskOptions) => Promise<Result[]>,
    ): Promise<Result[]> => {
      if (!files.length) return [];
      const total = sizeOf(files);
      const onPercent = (percent: number) => onProgress({ stage, done: (total * percent) / 100, total });
      onPercent(0);
      const results = await start({ signal, onPercent });
      signal.throwIfAborted();
      return results;
    };
    const { source } = collected;
    const hashes = await runStage("hash", filled, (work) => source.hash(filled, work));
    for (const [index, item] of filled.entries()) {
      item.Hash = hashes[index] ?? "";
      if (!item.Hash) item.Failed = true;
    }

    const answer = await this.#check(bundle, dialog, signal);
    for (const item of filled) item.Hash = answer.hashOf(item) || item.Hash;
    const missing = filled.filter((item) => !item.Failed && answer.isMissing(item));
    // Identical files are uploaded only once.
    const toUpload = [...new Map(missing.toReversed().map((item) => [item.Hash, item])).values()];
    const uploaded = await runStage("upload", toUpload, (work) => source.upload(toUpload, work));
    const failedHashes = new Set(toUpload.filter((_item, index) => !uploaded[index]).map(({ Hash }) => Hash));
    for (const item of missing) if (failedHashes.has(item.Hash)) item.Failed = true;

    bundle.FailedFileCount = bundle.Files.filter(({ Failed }) => Failed).length;
    if (bundle.FailedFileCount === bundle.Files.length) throw new Error(text("bundle.nothingSent"));
    await this.#root.sendMessage(dialog, { Msg: JSON.stringify(bundle), MsgType: CMD.msgType.BUNDLE_FILES }, origin);
  }

  /** Asks the server which files it lacks. */
  #check(bundle: BundleRecord, dialog: string, signal: AbortSignal): Promise<CheckAnswer> {
    const asked = this.#lastRequest.then(async () => {
      const answer = await retryUntilAnswered(this.#root, maxAttempts, () => {
        signal.throwIfAborted();
        return this.#ask(bundle, dialog, signal);
      });
      if (!answer) throw new Error(text("bundle.noAnswer"));
      return new CheckAnswer(answer);
    });
    this.#lastRequest = asked.catch(() => {});
    return asked;
  }

  #ask(bundle: BundleRecord, dialog: string, signal: AbortSignal): Promise<Record<string, unknown> | undefined> {
    const { BundleID, TotalBytes, OriginalFileCount, FolderCount, Files, Folders } = bundle;
    const [PlaceType, PlaceID] = dialog.split("-");
    const question = { BundleID, PlaceType, PlaceID, TotalBytes, OriginalFileCount, FolderCount, Files, Folders };
    return new Promise((resolve) => {
      const end = (answer?: Record<string, unknown>) => {
        clearTimeout(timer);
        signal.removeEventListener("abort", stop);
        this.#callbacks.delete(BundleID);
        resolve(answer);
      };
      const stop = () => end();
      const timer = setTimeout(stop, this.#timeoutMs);
      signal.addEventListener("abort", stop);
      this.#callbacks.set(BundleID, end);
      this.#root.SendCMDToServer([
        CMD.cs_files_bundle_check,
        ovConst.SessionID,
        JSON.stringify(question),
        // The response may belong to an earlier request that has timed out.
        (answer) => this.#callbacks.get(answer.BundleID || BundleID)?.(answer),
      ]);
    });
  }
}

/** The server's response, whose format depends on the server's version. */
class CheckAnswer {
  readonly #items = new Map<string, Record<string, unknown>>();

  constructor(answer: Record<string, unknown>) {
    if (answer.CanUpload === false) {
      throw new Error(textOf(answer.Reason) || ovService.Error(number(answer.ErrorCode)) || text("bundle.refused"));
    }
    const items = [answer.Files, answer.files, answer.Items, answer.items].find(Array.isArray) ?? [];
    for (const item of items.map(readRecord)) if (item?.ItemID) this.#items.set(textOf(item.ItemID), item);
  }

  hashOf(file: BundleFile): string {
    return hash(this.#items.get(file.ItemID)?.Hash);
  }

  isMissing(file: BundleFile): boolean {
    const item = this.#items.get(file.ItemID);
    if (!item) return true;
    const state = textOf(item.State ?? item.Status ?? item.status).toLowerCase();
    const isWanted = flag(item.NeedUpload) || flag(item.need_upload);
    return state === "need_upload" || isWanted || item.Present === false || item.present === false;
  }
}
