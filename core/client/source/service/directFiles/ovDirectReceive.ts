import type { OfferedFile } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askHost, tellHost, within } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { whenPointerIdle } from "../../ui/userActivity.ts";
import { ovConst } from "../ovConst.ts";
import { sendReliably } from "../reliableSend.ts";
import { openOrOffer } from "../userAttention.ts";
import { type FilesOffer, type Offer, readOffer, sizeOf } from "./offer.ts";
import { noProgress, type Progress, tellAborted, tellMoved } from "./transfer.ts";

/** Files that somebody offers or is sending; each user can have one transfer here at a time. */
export interface Incoming extends Offer {
  /** Where they go. */
  folder: string;
  isAccepted: boolean;
  progress: Progress;
}

const folderTime = 5000;
/** Older clients read it, and do nothing with it. */
const bufferSize = 512;

export class DirectReceive {
  readonly #root: RootScope;
  readonly #changed: () => void;
  readonly #list = new Map<number, Incoming>();
  /** The latest offer of each user, until it has its folder. */
  readonly #new = new Map<number, Offer>();

  constructor(root: RootScope, changed: () => void) {
    this.#root = root;
    this.#changed = changed;
  }

  get list(): Incoming[] {
    return [...this.#list.values()];
  }

  /** A new offer takes the place of an earlier one of the same user. */
  async offered(request: FilesOffer): Promise<void> {
    const offer = readOffer(request);
    const { uin } = offer;
    this.#new.set(uin, offer);
    const folder = await within(folderTime, askHost(CMD.ce_get_user_folder, uin, offer.name));
    // It may have been taken back meanwhile, or replaced.
    if (this.#new.get(uin) !== offer) return;
    this.#new.delete(uin);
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
    // It would take the place of the tool in which somebody may be looking for a colleague.
    show(false);
    openOrOffer(this.#root, () => show(true), `${offer.name}: ${ovService.Lang(600)}`, "files");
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
    // Another folder makes a new record with the same list.
    if (!offer || offer.isAccepted || offer.files !== files) return false;
    void this.#receive(offer);
    return true;
  }

  /** Has the host expect the files, and tells the sender where. */
  async #receive(offer: Incoming): Promise<void> {
    const { uin } = offer;
    this.#set(uin, { ...offer, isAccepted: true });
    try {
      const { port, interfaces } = await askHost(CMD.ce_file_direct_receive_start, uin, offer.folder, offer);
      // It may have been taken back meanwhile.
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

  /** The user does not want them, or not any more. */
  refuse(uin: number): void {
    const offer = this.#list.get(uin);
    if (!offer) return;
    if (offer.isAccepted) tellHost(CMD.ce_remove_ftp_user, uin);
    const command = offer.isAccepted ? CMD.cs_files_transfer_abort : CMD.cs_files_transfer_deny;
    sendReliably(this.#root, () => this.#root.SendCMDToServer([command, ovConst.SessionID, uin]));
    this.#set(uin);
  }

  /** The sender says how far it is. Servers may leave out who that is. */
  moved({ UIN, ...progress }: Progress & { UIN?: number | undefined }): void {
    const running = this.list.filter(({ isAccepted }) => isAccepted);
    const offer = UIN ? this.#list.get(UIN) : running.length === 1 ? running[0] : undefined;
    // What was not accepted here goes to another computer of the user.
    if (offer) this.#set(offer.uin, offer.isAccepted ? { ...offer, progress } : undefined);
    if (offer?.isAccepted) void this.#leaveToOther(offer.uin);
  }

  /** Two computers of the user may have accepted: the files go to one of them. */
  async #leaveToOther(uin: number): Promise<void> {
    const wasExpected = await askHost(CMD.ce_remove_ftp_user, uin, true).catch(() => false);
    if (wasExpected) this.#set(uin);
  }

  /** The host has seen the sender go, and knows what is here, and whether that is all that was offered. */
  ended(uin: number, allOK: boolean, files: readonly OfferedFile[] = []): void {
    const offer = this.#list.get(uin);
    if (!offer?.isAccepted) return;
    this.#set(uin);
    if (allOK) {
      const listed = files.map(({ path, size }) => ({ filePath: path, size }));
      this.#root.$broadcast("playSound", ["FilesDone"]);
      tellMoved(this.#root, uin, false, { files: listed, size: sizeOf(files), folder: offer.folder });
    } else {
      this.#root.SendCMDToServer([CMD.cs_files_transfer_abort, ovConst.SessionID, uin]);
      tellAborted(this.#root, uin);
    }
  }

  /** The sender has taken the offer back, or has gone. */
  stopped(uin: number): void {
    this.#new.delete(uin);
    const offer = this.#list.get(uin);
    if (!offer) return;
    if (offer.isAccepted) tellHost(CMD.ce_remove_ftp_user, uin);
    this.#set(uin);
    tellAborted(this.#root, uin);
  }

  /**
   * With the connection to the server the host has broken off what was on its way here. Whoever offers more may have seen
   * this user go, and no longer waits for an answer.
   */
  restored(): void {
    for (const { uin, isAccepted } of this.list) {
      if (isAccepted) {
        this.ended(uin, false);
        continue;
      }
      this.refuse(uin);
      tellAborted(this.#root, uin);
    }
  }

  #set(uin: number, offer?: Incoming): void {
    if (offer) this.#list.set(uin, offer);
    else this.#list.delete(uin);
    this.#changed();
    if (this.#list.size) return;
    whenPointerIdle(() => {
      if (!this.#list.size) this.#root.$broadcast("hideTool", ["ReceiveFiles"]);
    });
  }
}
