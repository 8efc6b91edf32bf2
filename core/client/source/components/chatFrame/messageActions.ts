import { html } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { can } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { type ChosenMessage, messageActions } from "../../service/contributionPoints.ts";
import type { Outbox } from "../../service/outbox/outbox.ts";
import { messageExists } from "../../service/outbox/serverRequests.ts";
import { ovConst } from "../../service/ovConst.ts";
import { type DrawnMessage, mayEdit, pictureOf, textOf, titleOf } from "../../service/ovMessageRender/drawnMessages.ts";
import { sendReliably } from "../../service/reliableSend.ts";
import { cutText } from "../../ui/markup.ts";
import { askConfirmation } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import type { Conversation } from "./openDialog.ts";
import type { Quoting } from "./quoting.ts";

const { RS } = CMD;
const previewLength = 20;

/** Adds the menu entries for all messages. Other units add entries of their own. */
export function addMessageActions(conversation: Conversation, quotes: Quoting, outbox: Outbox): void {
  const { root } = conversation;
  /**
   * Messages whose deletion was requested. The request may have been lost with the connection, but the server refuses
   * to delete a message twice.
   */
  const deleted = new Set<string>();

  function copy(text: string): void {
    void ovService.copyTextToClipboard(text);
    conversation.focus();
  }
  /**
   * Wraps an action that needs the input. If the message was found on a page that covers the conversation, that page is
   * closed first.
   */
  const withInput = (on: (message: DrawnMessage) => void) => (chosen: ChosenMessage) => {
    if (!conversation.isVisible) root.leavePage();
    on(chosen.message);
  };
  const copying = { group: "copy", right: RS.QSecurityAllowChatTextSelect } as const;
  messageActions.add({
    ...copying,
    id: "msgMenuCopyLink",
    icon: "link",
    label: () => text("copyLink"),
    fits: ({ link }) => link !== "",
    run: ({ link }) => copy(link),
  });
  messageActions.add({
    ...copying,
    id: "msgMenuCopySelection",
    icon: "i-cursor",
    label: () => text("message.copySelected"),
    fits: ({ selection }) => selection !== "",
    run: ({ selection }) => copy(selection),
  });
  messageActions.add({
    ...copying,
    id: "copyMessage",
    icon: "files-o",
    label: () => text("message.copyText"),
    fits: ({ message }) => can(message.type, "copy"),
    run: ({ message }) => copy(textOf(message)),
  });

  messageActions.add({
    id: "replyMessage",
    group: "answer",
    order: 1,
    icon: "reply",
    label: () => text("message.reply"),
    fits: ({ message }) => can(message.type, "reply"),
    run: withInput(quotes.reply),
  });
  messageActions.add({
    id: "forwardMessage",
    group: "answer",
    order: 2,
    icon: "share",
    right: ({ dialog }) => (dialog.isConference ? RS.QAllowForwardMessages : RS.QAllowForwardMessagesPrivate),
    label: () => text("message.forward"),
    fits: ({ message }) => can(message.type, "forward"),
    run: ({ message, dialog }) =>
      void root.$broadcast("showForwardPicker", [{ dialog: dialog.id, index: message.index, outbox }]),
  });
  messageActions.add({
    id: "editMessage",
    group: "answer",
    order: 3,
    icon: "pencil",
    label: () => text("message.edit"),
    fits: ({ message, dialog }) => mayEdit(message, dialog.isConference),
    run: withInput(quotes.edit),
  });
  messageActions.add({
    id: "deleteMessage",
    group: "remove",
    icon: "trash-o",
    danger: true,
    right: ({ dialog }) => (dialog.isConference ? RS.QAllowRemoveConfMessages : RS.QAllowRemovePrivateMessages),
    label: () => text("delete"),
    run: (chosen) => void remove(chosen),
  });

  /** Asks the server to delete the message. When the server confirms, it disappears for everyone. */
  async function remove({ dialog, message }: ChosenMessage): Promise<void> {
    const title = titleOf(message);
    const shown = title.length > previewLength ? `${cutText(title, previewLength)}...` : title;
    const [before, after] = text("message.askDelete").replaceAll("<br>", "\n").split("%s");
    const isConfirmed = await askConfirmation({
      message: html`${before}${pictureOf(message) ?? shown}${after}`,
      confirm: text("delete"),
      cancel: text("cancel"),
      danger: true,
    });
    const command = dialog.isConference ? CMD.cs_moder_delete_conf_message : CMD.cs_delete_private_message;
    const name = `${dialog.id} ${message.index}`;
    const requestDeletion = async () => {
      if (deleted.has(name) && !(await messageExists(root, dialog.id, message.index))) return;
      deleted.add(name);
      root.SendCMDToServer([command, ovConst.SessionID, dialog.number, message.index, 0]);
    };
    if (isConfirmed) sendReliably(root, requestDeletion);
    conversation.focus();
  }
}
