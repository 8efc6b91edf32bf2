/**
 * Sends many files as one message: the server says which of them it lacks, those are uploaded, and then the message that
 * lists all of them goes out.
 */

import { ovConst } from "../../../source/service/ovConst.ts";
import { text } from "../../../source/ui/texts.ts";
import type { BundleFile, BundleRecord } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { flag, hash, number, readRecord, text as textOf } from "../other/fields.ts";
import type { RootScope } from "../other/ovComponents.ts";
import { ovService } from "../ovService/ovServices.ts";
import { buildBundleFiles, type Collected } from "./ovBundleFilesAssembler.ts";

/** How single files come to the server. */
export interface FileRoad {
  /** The SHA-1 of a file's content. */
  hashFile(file: File, onPercent: (percent: number) => void, signal: AbortSignal): Promise<string>;
  /** Uploads a file that the server lacks. */
  uploadHashedFile(hash: string, file: File, onPercent: (percent: number) => void, signal: AbortSignal): Promise<void>;
}

export interface BundleProgress {
  /** Reading comes first, then the files go to the server. */
  stage: "hash" | "upload";
  done: number;
  total: number;
}

/** The server's answer takes no longer; a question that was lost is asked again. */
const usualPatience = 15_000;
const questions = 4;

export class BundleSender {
  readonly #root: RootScope;
  readonly #road: FileRoad;
  readonly #patience: number;
  /** Answers come in order, so one question is under way at a time. */
  #asking: Promise<unknown> = Promise.resolve();
  /** Who waits for an answer, by bundle. */
  readonly #answers = new Map<string, (answer: Record<string, unknown>) => void>();

  constructor(root: RootScope, road: FileRoad, patience = usualPatience) {
    this.#root = root;
    this.#road = road;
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
  ): Promise<void> {
    const bundle = buildBundleFiles(collected);
    const { sources } = collected;
    await this.#hash(bundle, sources, onProgress, signal);
    const answer = await this.#check(bundle, dialog, signal);
    await this.#upload(bundle, sources, answer, onProgress, signal);
    this.#root.sendMessage(dialog, { Msg: JSON.stringify(bundle), MsgType: CMD.msgType.BUNDLE_FILES });
  }

  async #hash(
    { Files }: BundleRecord,
    sources: Collected["sources"],
    onProgress: (progress: BundleProgress) => void,
    signal: AbortSignal,
  ): Promise<void> {
    const total = sizeOf(Files);
    let done = 0;
    for (const file of Files) {
      if (!file.Size) continue;
      const report = (percent: number) =>
        onProgress({ stage: "hash", total, done: done + (file.Size * percent) / 100 });
      file.Hash = await this.#road.hashFile(sources.get(file.ItemID)!, report, signal);
      done += file.Size;
    }
  }

  async #upload(
    bundle: BundleRecord,
    sources: Collected["sources"],
    answer: CheckAnswer,
    onProgress: (progress: BundleProgress) => void,
    signal: AbortSignal,
  ): Promise<void> {
    for (const file of bundle.Files) file.Hash = answer.hashOf(file) || file.Hash;
    const missing = bundle.Files.filter((file) => file.Size > 0 && answer.isMissing(file));
    const total = sizeOf(missing);
    let done = 0;
    for (const file of missing) {
      const report = (percent: number) =>
        onProgress({ stage: "upload", total, done: done + (file.Size * percent) / 100 });
      report(0);
      try {
        await this.#road.uploadHashedFile(file.Hash, sources.get(file.ItemID)!, report, signal);
        done += file.Size;
      } catch (failure) {
        signal.throwIfAborted();
        console.warn(`A file of a bundle was not uploaded: ${failure}`);
        file.Failed = true;
      }
    }
    bundle.FailedFileCount = bundle.Files.filter(({ Failed }) => Failed).length;
    if (bundle.Files.every(({ Failed }) => Failed)) throw new Error(text("bundle.nothingSent"));
  }

  /** Asks the server which files it lacks. */
  #check(bundle: BundleRecord, dialog: string, signal: AbortSignal): Promise<CheckAnswer> {
    const asked = this.#asking.then(async () => {
      for (let question = 0; question < questions; question++) {
        signal.throwIfAborted();
        const answer = await this.#ask(bundle, dialog, signal);
        if (answer) return new CheckAnswer(answer);
      }
      throw new Error(text("bundle.noAnswer"));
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

const sizeOf = (files: BundleFile[]): number => files.reduce((sum, { Size }) => sum + Size, 0);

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
