import type { OfferedFile } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askHost, tellHost, within } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { whenPointerIdle } from "../../ui/userActivity.ts";
import { ovConst } from "../ovConst.ts";
import { sendReliably } from "../reliableSend.ts";
import { openOrOffer } from "../userAttention.ts";
import { type FilesOffer, type Offer, readOffer, sizeOf } from "./offer.ts";
import { noProgress, type Progress, showAborted, showTransferred } from "./transfer.ts";

/** Files that another user offers or is sending. There is one such transfer for each user. */
export interface Incoming extends Offer {
  /** The destination folder. */
  folder: string;
  isAccepted: boolean;
  progress: Progress;
}

const folderTimeoutMs = 5000;
/** Part of the protocol. Older clients read the value, but don't use it. */
const bufferSize = 512;

export class DirectReceive {
  readonly #root: RootScope;
  readonly #changed: () => void;
  readonly #list = new Map<number, Incoming>();
  /** The latest offer of each user while its destination folder is being looked up. */
  readonly #pendingOffers = new Map<number, Offer>();
  /** Withdraw the card about each user's offer. */
  readonly #cards = new Map<number, AbortController>();

  constructor(root: RootScope, changed: () => void) {
    this.#root = root;
    this.#changed = changed;
  }

  get list(): Incoming[] {
    return [...this.#list.values()];
  }

  /** Adds an offer. It replaces an earlier one of the same user. */
  async offered(request: FilesOffer): Promise<void> {
    const offer = readOffer(request);
    const { uin } = offer;
    this.#pendingOffers.set(uin, offer);
    const folder = await within(folderTimeoutMs, askHost(CMD.ce_get_user_folder, uin, offer.name));
    // The offer may have been withdrawn or replaced meanwhile.
    if (this.#pendingOffers.get(uin) !== offer) return;
    this.#pendingOffers.delete(uin);
    const usual = String(ovConst.ClientSettings.SendFilesInputFilesDir);
    if (this.#list.get(uin)?.isAccepted) tellHost(CMD.ce_remove_ftp_user, uin);
    this.#set(uin, { ...offer, folder: folder || usual, isAccepted: false, progress: noProgress });
    this.#root.$broadcast("playSound", ["FilesRequest"]);
    if (this.#root.customUserOptions.getOption(uin, "autoReceive")) {
      this.accept(offer);
      return;
    }
    const show = (isSeen: boolean) => {
      if (this.#list.get(uin)?.isAccepted === false) this.#root.$broadcast("showGuestTool", ["ReceiveFiles", isSeen]);
    };
    // Adds the tool without opening it: it would replace the one that the user may be working in.
    show(false);
    const message = `${text("files.offered")} ${offer.name}`;
    const card = new AbortController();
    this.#cards.set(uin, card);
    openOrOffer(this.#root, {
      kind: "files",
      target: "ReceiveFiles",
      text: message,
      open: () => show(true),
      signal: card.signal,
    });
  }

  async chooseFolder(uin: number): Promise<void> {
    const current = this.#list.get(uin)?.folder ?? "";
    const folder = await askHost(CMD.ce_file_set_new_folder_for_user, current).catch(() => "");
    const offer = this.#list.get(uin);
    if (folder && offer && !offer.isAccepted) this.#set(uin, { ...offer, folder });
  }

  /** Accepts the files that the user has seen. Returns false if the sender has replaced or withdrawn them meanwhile. */
  accept({ uin, files }: Offer): boolean {
    const offer = this.#list.get(uin);
    // The file list identifies the offer: choosing another folder creates a new record, but keeps the list.
    if (!offer || offer.isAccepted || offer.files !== files) return false;
    void this.#receive(offer);
    return true;
  }

  /** Has the host listen for the files, and sends its address to the sender. */
  async #receive(offer: Incoming): Promise<void> {
    const { uin } = offer;
    this.#set(uin, { ...offer, isAccepted: true });
    try {
      const { port, interfaces } = await askHost(CMD.ce_file_direct_receive_start, uin, offer.folder, offer);
      // The offer may have been withdrawn meanwhile.
      if (!this.#list.get(uin)?.isAccepted) return;
      const answer = [uin, Number(port), interfaces, "", bufferSize];
      this.#root.SendCMDToServer([CMD.cs_files_transfer_accept, ovConst.SessionID, ...answer]);
      this.#root.$broadcast("setStatValue", ["n_frcvd", 1, false]);
    } catch (failure) {
      if (!this.#list.get(uin)?.isAccepted) return;
      this.#set(uin, offer);
      toast(text("direct.cantReceive", (failure as Error).message), "error");
    }
  }

  /** Refuses an offer, or aborts an accepted transfer. */
  refuse(uin: number): void {
    const offer = this.#list.get(uin);
    if (!offer) return;
    if (offer.isAccepted) tellHost(CMD.ce_remove_ftp_user, uin);
    const command = offer.isAccepted ? CMD.cs_files_transfer_abort : CMD.cs_files_transfer_deny;
    sendReliably(this.#root, () => this.#root.SendCMDToServer([command, ovConst.SessionID, uin]));
    this.#set(uin);
  }

  /** Takes the progress that the sender reports. Some servers leave out the sender's number. */
  moved({ UIN, ...progress }: Progress & { UIN?: number | undefined }): void {
    const running = this.list.filter(({ isAccepted }) => isAccepted);
    const offer = UIN ? this.#list.get(UIN) : running.length === 1 ? running[0] : undefined;
    // Progress of an offer that wasn't accepted here: another computer of the user receives it.
    if (offer) this.#set(offer.uin, offer.isAccepted ? { ...offer, progress } : undefined);
    if (offer?.isAccepted) void this.#leaveToOther(offer.uin);
  }

  /**
   * Drops the transfer if the host is still waiting for its connection: two computers of the user have accepted it, and
   * the files go to the other one.
   */
  async #leaveToOther(uin: number): Promise<void> {
    const wasExpected = await askHost(CMD.ce_remove_ftp_user, uin, true).catch(() => false);
    if (wasExpected) this.#set(uin);
  }

  /**
   * Called when the sender has disconnected. The host says which files have arrived, and whether that is everything
   * offered.
   */
  ended(uin: number, allOK: boolean, files: readonly OfferedFile[] = []): void {
    const offer = this.#list.get(uin);
    if (!offer?.isAccepted) return;
    this.#set(uin);
    if (allOK) {
      const listed = files.map(({ path, size }) => ({ filePath: path, size }));
      this.#root.$broadcast("playSound", ["FilesDone"]);
      showTransferred(this.#root, uin, false, { files: listed, size: sizeOf(files), folder: offer.folder });
    } else {
      this.#root.SendCMDToServer([CMD.cs_files_transfer_abort, ovConst.SessionID, uin]);
      showAborted(this.#root, uin);
    }
  }

  /** Called when the sender has withdrawn the offer, or has gone offline. */
  stopped(uin: number): void {
    this.#pendingOffers.delete(uin);
    const offer = this.#list.get(uin);
    if (!offer) return;
    if (offer.isAccepted) tellHost(CMD.ce_remove_ftp_user, uin);
    this.#set(uin);
    showAborted(this.#root, uin);
  }

  /**
   * Called after a reconnect. When the connection to the server was lost, the host aborted all incoming transfers. Open
   * offers are refused: their senders may have seen this user go offline, and no longer wait for an answer.
   */
  restored(): void {
    for (const { uin, isAccepted } of this.list) {
      if (isAccepted) {
        this.ended(uin, false);
        continue;
      }
      this.refuse(uin);
      showAborted(this.#root, uin);
    }
  }

  #set(uin: number, offer?: Incoming): void {
    if (offer) {
      this.#list.set(uin, offer);
    } else {
      this.#cards.get(uin)?.abort();
      this.#cards.delete(uin);
      this.#list.delete(uin);
    }
    this.#changed();
    if (this.#list.size) return;
    whenPointerIdle(() => {
      if (!this.#list.size) this.#root.$broadcast("hideTool", ["ReceiveFiles"]);
    });
  }
}
