/**
 * Direct file transfers between two users. The server only introduces them to each other and passes on what each does;
 * the files don't go through it.
 */

import { html, nothing } from "lit";
import type {
  DirectAcceptance,
  DirectTransfer,
  OfferedFile,
  ProgressInfo,
} from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import type { Content } from "../../ui/elements.ts";
import { type TextKey, text } from "../../ui/texts.ts";
import { transferRow } from "../../ui/transferRow.ts";
import { attachActions, strips } from "../contributionPoints.ts";
import { ovConst } from "../ovConst.ts";
import type { ServerMessages } from "../serverMessages/index.ts";
import type { FilesOffer } from "./offer.ts";
import { DirectSender } from "./outgoing.ts";
import { DirectReceive, type Incoming } from "./ovDirectReceive.ts";
import type { Progress } from "./transfer.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** Lets the user choose files or folders, and offers them to the person. */
    sendFilesToUser(uin: number, folders?: boolean): void;
    /** An incoming offer or transfer has changed. The tool that lists them is drawn again. */
    directReceiveChanged(): void;

    on_file_request_transfer(request: FilesOffer): void;
    on_file_direct_upload_wait_accept(transfer: DirectTransfer): void;
    on_file_direct_upload_accept(acceptance: DirectAcceptance): void;
    on_file_direct_upload_progress(progress: ProgressInfo): void;
    on_file_direct_upload_complete(transfer: DirectTransfer): void;
    on_files_transfer_progress(progress: ServerMessages[typeof CMD.sc_files_transfer_progress]): void;
    on_file_direct_receive_client_disconnected(uin: number, allOK: boolean, files: readonly OfferedFile[]): void;
    /** The other user has refused, withdrawn or aborted a transfer. Without `way` it may be either direction. */
    on_file_direct_stopped(uin: number, way?: "outgoing" | "incoming"): void;
  }
  interface RootMembers {
    directReceive: DirectReceive;
  }
}

export function directFiles(root: RootScope): void {
  const sender = new DirectSender(root, () => strips.changed());
  const receiver = new DirectReceive(root, () => {
    strips.changed();
    root.$broadcast("directReceiveChanged");
  });
  root.directReceive = receiver;

  root.$on("sendFilesToUser", (_event, [uin, folders = false]) => sender.send(uin, folders));
  root.$on("on_file_direct_upload_wait_accept", (_event, [transfer]) => sender.offered(transfer));
  root.$on("on_file_direct_upload_accept", (_event, [acceptance]) => sender.accepted(acceptance));
  root.$on("on_file_direct_upload_progress", (_event, [progress]) => sender.moved(progress));
  root.$on("on_file_direct_upload_complete", (_event, [transfer]) => sender.sent(transfer));

  root.$on("on_file_request_transfer", (_event, [request]) => void receiver.offered(request));
  root.$on("on_files_transfer_progress", (_event, [{ UIN, Percents, TotalSize, CurrentTransfer }]) =>
    receiver.moved({
      UIN,
      percent: Percents,
      done: ovService.formatFileSize(CurrentTransfer),
      size: ovService.formatFileSize(TotalSize),
    }),
  );
  root.$on("on_file_direct_receive_client_disconnected", (_event, ended) => receiver.ended(...ended));

  root.$on("on_file_direct_stopped", (_event, [uin, way]) => {
    if (way === "outgoing") sender.withdraw(uin);
    else if (way !== "incoming") sender.stopped(uin);
    if (way !== "outgoing") receiver.stopped(uin);
  });
  root.$on("restoreMessage", () => {
    sender.withdraw();
    receiver.restored();
  });
  root.$on("changeStateForUser", (_event, [uin, state]) => {
    if (state !== ovConst.states.offline) return;
    // An accepted transfer doesn't need the server, and may still finish.
    if (sender.current?.isAccepted === false) sender.stopped(uin);
    if (receiver.list.some((offer) => offer.uin === uin && !offer.isAccepted)) receiver.stopped(uin);
  });

  const entry = (id: string, icon: string, label: TextKey, folders: boolean, order: number) =>
    attachActions.add({
      id,
      group: "attach",
      order,
      icon,
      right: CMD.RS.QFilesSend,
      label: () => text(label),
      fits: ({ isConference, number }) => !isConference && number !== ovConst.VerlaUIN && !sender.current,
      run: ({ number }) => sender.send(number, folders),
      ...(!folders && { key: { key: ovConst.keyCodes.v, ctrlKey: true, shiftKey: true } }),
    });
  entry("sendDirectFiles", "exchange", "direct.file", false, 90);
  entry("sendDirectFolder", "folder-open-o", "direct.folder", true, 91);

  const moving = () => receiver.list.filter(({ isAccepted }) => isAccepted);
  strips.add({
    id: "directTransfers",
    group: "below",
    fits: () => sender.current !== undefined || moving().length > 0,
    draw: () => html`${outgoing()}${moving().map(incoming)}`,
  });

  function outgoing(): Content {
    const { current } = sender;
    if (!current) return nothing;
    const { uin, isAccepted, progress } = current;
    const waiting = text("direct.waiting");
    return row("upload", uin, () => sender.cancel(), isAccepted ? progress : undefined, waiting);
  }

  function incoming({ uin, progress }: Incoming): Content {
    return row("download", uin, () => receiver.refuse(uin), progress);
  }

  function row(icon: string, uin: number, cancel: () => void, progress?: Progress, waiting = ""): Content {
    return transferRow({
      icon,
      title: root.getDisplayName(uin),
      note: progress?.size ? `${progress.done} / ${progress.size}` : waiting,
      percent: progress?.percent,
      button: { icon: "times", label: text("cancel"), run: cancel },
    });
  }
}
