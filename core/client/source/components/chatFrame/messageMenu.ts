import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { markup } from "../../ui/markup.ts";
import { ask, type MenuEntry, type MenuPlace, openMenu } from "../../ui/overlays.ts";
import { type DrawnMessage, drawnMessage, mayEdit, messageAround, textOf } from "./drawnMessages.ts";
import type { Conversation, OpenDialog } from "./openDialog.ts";
import type { Quoting } from "./quoting.ts";

const { RS, msgType } = CMD;
const withoutText: ReadonlySet<number> = new Set([msgType.IMAGE_NEW, msgType.EXCEL_NEW, msgType.FILE_NEW]);
const previewLength = 20;

export interface MessageMenu {
  /** Opens the menu of the message in which the element stands; false when it has none. */
  open(element: Element, place: MenuPlace): boolean;
  /** Reacts with the code; an empty one takes the user's reaction back. */
  react(message: DrawnMessage, code: string): void;
}

/** What can be done with a message. */
export function messageMenu(conversation: Conversation, quotes: Quoting): MessageMenu {
  const { root, renderer } = conversation;

  function open(element: Element, place: MenuPlace): boolean {
    const { dialog } = conversation;
    const message = messageAround(element);
    if (!dialog || !message?.element.querySelector(".msgMenu")) return false;
    const reactions = mayReact(dialog, message) ? [reactionRow(message, () => close())] : [];
    const copies = copyEntries(message, element.closest<HTMLAnchorElement>("a[href]"));
    const actions = actionEntries(dialog, message);
    if (copies.length && actions[0]) actions[0].apart = true;
    const close = openMenu([...reactions, ...copies, ...actions], place);
    return true;
  }

  /** While the menu was open, the message may have been changed or deleted. */
  function onMessage({ index }: DrawnMessage, act: (message: DrawnMessage) => void): () => void {
    return () => {
      const message = drawnMessage(conversation.frame, index);
      if (message) act(message);
    };
  }

  function mayReact({ isConference }: OpenDialog, { type }: DrawnMessage): boolean {
    const right = isConference ? RS.QAllowConfReactions : RS.QAllowPrivateReactions;
    return type !== msgType.SOURCE_CODE && ovService.checkRights(right);
  }

  function reactionRow(message: DrawnMessage, chosen: () => void): HTMLElement {
    const row = document.createElement("div");
    row.className = "ov-menu-reactions";
    row.innerHTML = markup`${renderer.getReactionCodes().map((code) => {
      const picture = ovService.insertSmileyImg(code);
      return markup`<button type="button" value="${code}" aria-pressed="${String(code === message.reaction)}">${picture}</button>`;
    })}`.text;
    row.addEventListener("click", ({ target }) => {
      const code = (target as Element).closest("button")?.value;
      if (code === undefined) return;
      chosen();
      onMessage(message, (now) => react(now, code === now.reaction ? "" : code))();
    });
    return row;
  }

  function react({ index }: DrawnMessage, code: string): void {
    const { dialog } = conversation;
    if (!dialog) return;
    const place = dialog.isConference ? 2 : 1;
    root.SendCMDToServer([CMD.cs_set_reaction, ovConst.SessionID, place, dialog.number, index, code]);
  }

  function copyEntries(message: DrawnMessage, link: HTMLAnchorElement | null): MenuEntry[] {
    if (!ovService.checkRights(RS.QSecurityAllowChatTextSelect)) return [];
    const copy = (text: string) => () => {
      void ovService.copyTextToClipboard(text);
      conversation.focus();
    };
    const entries: MenuEntry[] = [];
    // A file of the server can't be opened by others with this address.
    const isFile = link?.href.includes(`/${ovConst.pathAliases.AliasFiles}/`);
    if (link && !isFile) entries.push({ label: ovService.Lang(1139), icon: "link", run: copy(link.href) });
    const selected = selectionIn(message.element);
    if (selected) entries.push({ label: ovService.Lang(1140), icon: "i-cursor", run: copy(selected) });
    if (!withoutText.has(message.type)) {
      entries.push({ label: ovService.Lang(765), icon: "files-o", run: copy(textOf(message)) });
    }
    return entries;
  }

  function actionEntries(dialog: OpenDialog, message: DrawnMessage): MenuEntry[] {
    const removal = dialog.isConference ? RS.QAllowRemoveConfMessages : RS.QAllowRemovePrivateMessages;
    const entries: MenuEntry[] = [];
    if (message.type !== msgType.SOURCE_CODE) {
      entries.push({ label: ovService.Lang(725), icon: "reply", run: onMessage(message, quotes.reply) });
    }
    if (mayEdit(message, dialog.isConference)) {
      entries.push({ label: ovService.Lang(761), icon: "pencil", run: onMessage(message, quotes.edit) });
    }
    if (ovService.checkRights(removal)) {
      const run = onMessage(message, (now) => void remove(dialog, now));
      entries.push({ label: ovService.Lang(519), icon: "trash-o", danger: true, apart: entries.length > 0, run });
    }
    return entries;
  }

  /** The message goes when the server says so, here and for everybody else. */
  async function remove({ isConference, number }: OpenDialog, message: DrawnMessage): Promise<void> {
    const text = textOf(message);
    const shown = text.length > previewLength ? `${text.slice(0, previewLength)}...` : text;
    const isMeant = await ask({
      message: ovService.Lang(587, [shown]).replaceAll("<br>", "\n"),
      confirm: ovService.Lang(519),
      cancel: ovService.Lang(33),
      danger: true,
    });
    const command = isConference ? CMD.cs_moder_delete_conf_message : CMD.cs_delete_private_message;
    if (isMeant) root.SendCMDToServer([command, ovConst.SessionID, number, message.index, 0]);
    conversation.focus();
  }

  return { open, react };
}

/** The selected text, when all of it is in the element. */
function selectionIn(element: Element): string {
  const selection = getSelection();
  const isInside = element.contains(selection?.anchorNode ?? null) && element.contains(selection?.focusNode ?? null);
  return selection && isInside ? selection.toString() : "";
}
