/**
 * Sends many files as one message: the server says which of them it lacks, those are uploaded, and then the message that
 * lists all of them goes out.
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
  /** Reading comes first, then the files go to the server. */
  stage: "hash" | "upload";
  done: number;
  total: number;
}

/** It takes up to a minute and a half until a dead line is noticed and restored. */
const questions = 7;

export class BundleSender {
  readonly #root: RootScope;
  readonly #patience: number;
  /** Answers come in order, so one question is under way at a time. */
  #asking: Promise<unknown> = Promise.resolve();
  /** Who waits for an answer, by bundle. */
  readonly #answers = new Map<string, (answer: Record<string, unknown>) => void>();

  constructor(root: RootScope, patience = serverTimeoutMs) {
    this.#root = root;
    this.#patience = patience;
  }

  /**
   * Sends it to a dialog ("UIN-12", "UID-3"). Fails with a text for the user when nothing was sent. Files that could not
   * be uploaded are listed in the message as missing.
   */
  async send(
    collected: Collected,
    dialog: string,
    onProgress: (progress: BundleProgress) => void,
    signal: AbortSignal,
    origin?: string,
  ): Promise<void> {
    const bundle = buildBundleFiles(collected);
    // An empty file has no content to move.
    const filled = bundle.Files.filter(({ Size }) => Size > 0);
    const move = async <Result>(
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
    const { road } = collected;
    const hashes = await move("hash", filled, (work) => road.hash(filled, work));
    for (const [index, item] of filled.entries()) {
      item.Hash = hashes[index] ?? "";
      if (!item.Hash) item.Failed = true;
    }

    const answer = await this.#check(bundle, dialog, signal);
    for (const item of filled) item.Hash = answer.hashOf(item) || item.Hash;
    const missing = filled.filter((item) => !item.Failed && answer.isMissing(item));
    // Equal files have one content.
    const first = [...new Map(missing.toReversed().map((item) => [item.Hash, item])).values()];
    const arrived = await move("upload", first, (work) => road.upload(first, work));
    const lost = new Set(first.filter((_item, index) => !arrived[index]).map(({ Hash }) => Hash));
    for (const item of missing) if (lost.has(item.Hash)) item.Failed = true;

    bundle.FailedFileCount = bundle.Files.filter(({ Failed }) => Failed).length;
    if (bundle.FailedFileCount === bundle.Files.length) throw new Error(text("bundle.nothingSent"));
    await this.#root.sendMessage(dialog, { Msg: JSON.stringify(bundle), MsgType: CMD.msgType.BUNDLE_FILES }, origin);
  }

  /** Asks the server which files it lacks. */
  #check(bundle: BundleRecord, dialog: string, signal: AbortSignal): Promise<CheckAnswer> {
    const asked = this.#asking.then(async () => {
      const answer = await retryUntilAnswered(this.#root, questions, () => {
        signal.throwIfAborted();
        return this.#ask(bundle, dialog, signal);
      });
      if (!answer) throw new Error(text("bundle.noAnswer"));
      return new CheckAnswer(answer);
    });
    this.#asking = asked.catch(() => {});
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
        this.#answers.delete(BundleID);
        resolve(answer);
      };
      const stop = () => end();
      const timer = setTimeout(stop, this.#patience);
      signal.addEventListener("abort", stop);
      this.#answers.set(BundleID, end);
      this.#root.SendCMDToServer([
        CMD.cs_files_bundle_check,
        ovConst.SessionID,
        JSON.stringify(question),
        // An answer may belong to a question that was given up.
        (answer) => this.#answers.get(answer.BundleID || BundleID)?.(answer),
      ]);
    });
  }
}

/** What the server said of the files, in the forms that its versions have for it. */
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
