import type { DirectAcceptance, DirectTransfer, ProgressInfo } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askHost, tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { ovConst } from "../ovConst.ts";
import { onServerRefusal, sendReliably } from "../reliableSend.ts";
import { noProgress, type Progress, showAborted, showTransferred } from "./transfer.ts";

/** The current outgoing transfer. There is only one at a time. */
export interface Outgoing {
  uin: number;
  /** False until the other user has accepted. */
  isAccepted: boolean;
  progress: Progress;
}

export class DirectSender {
  current: Outgoing | undefined;
  readonly #root: RootScope;
  readonly #changed: () => void;

  constructor(root: RootScope, changed: () => void) {
    this.#root = root;
    this.#changed = changed;
  }

  /** Has the host show the file chooser and make the offer. */
  send(uin: number, folders: boolean): void {
    if (this.current) return;
    if (this.#root.$broadcast("getUserState", [uin]) === ovConst.states.offline) {
      toast(text("direct.onlyOnline"), "error");
    } else {
      askHost(CMD.ce_file_direct_upload_prepare, uin, false, folders).catch(this.#explain);
    }
  }

  offered({ UIN }: DirectTransfer): void {
    const uin = Number(UIN);
    this.#set({ uin, isAccepted: false, progress: noProgress });
    onServerRefusal(this.#root, () => this.current?.isAccepted === false && this.stopped(uin));
  }

  /** Ignores an acceptance by a user who has been offered nothing. */
  accepted(acceptance: DirectAcceptance): void {
    const { current } = this;
    if (!current || current.isAccepted || Number(acceptance.UIN) !== current.uin) return;
    this.#set({ ...current, isAccepted: true });
    this.#root.$broadcast("setStatValue", ["n_file_direct", 1, false]);
    askHost(CMD.ce_file_direct_upload_start, acceptance).catch((failure) => {
      // The host has already notified the other side.
      showAborted(this.#root, current.uin);
      this.#set(undefined);
      // This code means that the other user has disconnected or cancelled. There is no reason to show.
      if (failure.code !== CMD.errHost.eFtpNotConnected) this.#explain(failure);
    });
  }

  moved({ percent, text, size }: ProgressInfo): void {
    if (this.current) this.#set({ ...this.current, progress: { percent: Number(percent), done: text, size } });
  }

  sent({ UIN, FilesList, FilesSize, filesPath }: DirectTransfer): void {
    this.#set(undefined);
    const files = FilesList.filter(({ dir }) => !dir);
    showTransferred(this.#root, Number(UIN), true, { files, size: FilesSize, folder: filesPath });
  }

  /** Called when the other user has gone offline or aborted the transfer. */
  stopped(uin: number): void {
    if (this.current?.uin !== uin) return;
    tellHost(CMD.ce_file_direct_upload_abort);
    this.#set(undefined);
    showAborted(this.#root, uin);
  }

  cancel(): void {
    const { current } = this;
    if (!current) return;
    tellHost(CMD.ce_file_direct_upload_abort);
    const command = current.isAccepted ? CMD.cs_files_transfer_abort : CMD.cs_files_transfer_request_abort;
    sendReliably(this.#root, () => this.#root.SendCMDToServer([command, ovConst.SessionID, current.uin]));
    this.#set(undefined);
  }

  /**
   * Withdraws an offer that isn't accepted yet. The other user has refused it at one computer, but others of theirs may
   * still show it; or they may have seen this user disconnect. An accepted transfer goes on, even if another computer
   * refuses it.
   */
  withdraw(uin = this.current?.uin): void {
    const { current } = this;
    if (!current || current.isAccepted || current.uin !== uin) return;
    this.cancel();
    showAborted(this.#root, current.uin);
  }

  #explain({ message }: Error): void {
    toast(text("direct.notSent", message), "error");
  }

  #set(current: Outgoing | undefined): void {
    this.current = current;
    this.#changed();
  }
}
