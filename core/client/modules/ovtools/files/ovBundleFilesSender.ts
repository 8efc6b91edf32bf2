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
import { type Content, type FileRoad, findContents, hostRoad, pageRoad, sizeOf } from "./bundleRoads.ts";
import { buildBundleFiles, type Collected } from "./ovBundleFilesAssembler.ts";
import type { Work } from "./ovHttpUploader.ts";

interface Roads {
  /** Where a file lies on the disk; empty when only the page has it. */
  placeOf(file: File): Promise<string>;
  host: FileRoad;
  page: FileRoad;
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
  readonly #roads: Roads;
  readonly #patience: number;
  /** Answers come in order, so one question is under way at a time. */
  #asking: Promise<unknown> = Promise.resolve();
  /** Who waits for an answer, by bundle. */
  readonly #answers = new Map<string, (answer: Record<string, unknown>) => void>();

  constructor(root: RootScope, roads: Partial<Roads> = {}, patience = usualPatience) {
    this.#root = root;
    const placeOf = (file: File) => window.orvaneHost.pathForFile(file);
    this.#roads = { placeOf, host: hostRoad(root), page: pageRoad, ...roads };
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
    const contents = await findContents(filled, collected.sources, this.#roads.placeOf);
    const progressOf = (stage: BundleProgress["stage"]) => ({
      signal,
      onProgress: (done: number, total: number) => onProgress({ stage, done, total }),
    });
    const read = await this.#each(contents, (road, mine, how) => road.hash(mine, how), progressOf("hash"));
    for (const [{ item }, hash = ""] of read) {
      item.Hash = hash;
      if (!hash) item.Failed = true;
    }

    const answer = await this.#check(bundle, dialog, signal);
    for (const item of filled) item.Hash = answer.hashOf(item) || item.Hash;
    const missing = contents.filter(({ item }) => !item.Failed && answer.isMissing(item));
    // Equal files have one content.
    const first = new Map(missing.toReversed().map((content) => [content.item.Hash, content]));
    const sent = await this.#each(
      [...first.values()],
      (road, mine, how) => road.upload(mine, how),
      progressOf("upload"),
    );
    const lost = new Set(sent.filter(([, isThere]) => !isThere).map(([{ item }]) => item.Hash));
    for (const { item } of missing) if (lost.has(item.Hash)) item.Failed = true;

    bundle.FailedFileCount = bundle.Files.filter(({ Failed }) => Failed).length;
    if (bundle.FailedFileCount === bundle.Files.length) throw new Error(text("bundle.nothingSent"));
    await this.#root.sendMessage(dialog, { Msg: JSON.stringify(bundle), MsgType: CMD.msgType.BUNDLE_FILES }, origin);
  }

  /** Has the host and the page do something with their contents, and gives what became of each. */
  async #each<Result>(
    contents: readonly Content[],
    work: (road: FileRoad, mine: readonly Content[], how: Work) => Promise<Result[]>,
    { onProgress, signal }: { onProgress(done: number, total: number): void; signal: AbortSignal },
  ): Promise<[Content, Result | undefined][]> {
    const results: [Content, Result | undefined][] = [];
    const total = sizeOf(contents);
    let done = 0;
    for (const [road, mine] of [
      [this.#roads.host, contents.filter(({ path }) => path)],
      [this.#roads.page, contents.filter(({ path }) => !path)],
    ] as const) {
      if (!mine.length) continue;
      const size = sizeOf(mine);
      const onPercent = (percent: number) => onProgress(done + (size * percent) / 100, total);
      onPercent(0);
      const answers = await work(road, mine, { signal, onPercent });
      signal.throwIfAborted();
      results.push(...mine.map((content, index): (typeof results)[number] => [content, answers[index]]));
      done += size;
    }
    return results;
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
