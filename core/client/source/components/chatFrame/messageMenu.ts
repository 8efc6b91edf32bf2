import { CMD } from "../../../modules/cmd/cmd.ts";
import { can } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { type ChosenMessage, messageActions } from "../../service/contributionPoints.ts";
import { ovConst } from "../../service/ovConst.ts";
import { type DrawnMessage, drawnMessage, messageAround } from "../../service/ovMessageRender/drawnMessages.ts";
import { isDuplicateRequest, sendReliably } from "../../service/reliableSend.ts";
import { menuEntries } from "../../ui/contributions.ts";
import { markup } from "../../ui/markup.ts";
import { type MenuPlace, openMenu } from "../../ui/overlays.ts";
import { gridKeys } from "../../ui/rowKeys.ts";
import { selectedText } from "../../ui/selectedText.ts";
import type { Conversation } from "./openDialog.ts";

const { RS } = CMD;

export interface MessageMenu {
  /** Opens the menu of the message that contains the element. Returns false if it has none. */
  open(element: Element, place: MenuPlace): boolean;
  /** Sets the user's reaction. An empty code removes it. */
  react(message: DrawnMessage, code: string): void;
}

/** The menu of a message: reactions, and below them the actions of all units. */
export function messageMenu(conversation: Conversation): MessageMenu {
  const { root, renderer } = conversation;

  function open(element: Element, place: MenuPlace): boolean {
    const { dialog } = conversation;
    const message = messageAround(element);
    if (!dialog || !message?.element.querySelector(".msgMenu")) return false;
    const chosen = { dialog, message, ...pointedAt(element), selection: selectionIn(message.element) };
    const actions = menuEntries(messageActions, chosen, (action) =>
      withCurrentMessage(chosen, (now) => action.run?.(now)),
    );
    const reactions = mayReact(chosen) ? [reactionRow(chosen, () => close())] : [];
    const close = openMenu([...reactions, ...actions], place);
    return true;
  }

  /**
   * Calls `act` with the current state of the message, which may have been changed or deleted while the menu was open.
   * Messages in the history search may be too old to be in the frame.
   */
  function withCurrentMessage(chosen: ChosenMessage, act: (now: ChosenMessage) => void): void {
    const { element, index } = chosen.message;
    const message = element.closest("#HistorySearch")
      ? messageAround(element)
      : drawnMessage(conversation.frame, index);
    if (message && conversation.dialog?.id === chosen.dialog.id) act({ ...chosen, message });
  }

  function mayReact({ dialog, message }: ChosenMessage): boolean {
    const right = dialog.isConference ? RS.QAllowConfReactions : RS.QAllowPrivateReactions;
    return can(message.type, "react") && ovService.checkRights(right);
  }

  function reactionRow(chosen: ChosenMessage, close: () => void): HTMLElement {
    const row = document.createElement("div");
    row.className = "ov-menu-reactions";
    const codes = renderer.getReactionCodes();
    // The most common reactions are in the lower row, next to the actions.
    row.innerHTML = markup`${[...codes.slice(8), ...codes.slice(0, 8)].map((code) => {
      const picture = ovService.insertSmileyImg(code);
      const isMine = code === chosen.message.reaction;
      return markup`<button type="button" value="${code}" aria-pressed="${String(isMine)}">${picture}</button>`;
    })}`.text;
    row.addEventListener("keydown", gridKeys);
    row.addEventListener("click", ({ target }) => {
      const code = (target as Element).closest("button")?.value;
      if (code === undefined) return;
      close();
      withCurrentMessage(chosen, ({ message }) => react(message, code === message.reaction ? "" : code));
    });
    return row;
  }

  function react({ index, reaction }: DrawnMessage, code: string): void {
    const { dialog } = conversation;
    if (!dialog || isDuplicateRequest(`${dialog.id} ${index}`, reaction, code)) return;
    const place = dialog.isConference ? 2 : 1;
    let codes = [code];
    sendReliably(root, () => {
      for (const what of codes) {
        root.SendCMDToServer([CMD.cs_set_reaction, ovConst.SessionID, place, dialog.number, index, what]);
      }
      // The server may have received the first request, and the same code again would remove the reaction. A retry
      // therefore clears it first.
      codes = code && code !== reaction ? ["", code] : [""];
    });
  }

  return { open, react };
}

function pointedAt(element: Element): Pick<ChosenMessage, "link" | "media"> {
  const link = element.closest<HTMLAnchorElement>("a[href]")?.href ?? "";
  const button = element.closest(".downloadFile, .openInFolder");
  const media =
    element.closest<HTMLAnchorElement>(mediaLinks) ??
    button?.parentElement?.querySelector<HTMLAnchorElement>(".openOrDownloadFile") ??
    onlyMediaOf(element);
  // The URL of a file on the server doesn't work for other users.
  const isFile = media !== undefined || link.includes(`/${ovConst.pathAliases.AliasFiles}/`);
  return { link: isFile ? "" : link, media };
}

const mediaLinks = ".chatImage, .openOrDownloadFile";

/**
 * Returns the file of a message if it has only one. A menu opened with a key or its button concerns the whole message.
 */
function onlyMediaOf(element: Element): HTMLAnchorElement | undefined {
  const message = element.matches(".msgWrap, .msgMenu") && element.closest(".msgWrap");
  const links = message ? [...message.querySelectorAll<HTMLAnchorElement>(mediaLinks)] : [];
  const [only, ...others] = links.filter((link) => !link.closest(".ov-quoted"));
  return others.length ? undefined : only;
}

/** Returns the selected text if all of it is in the element. */
function selectionIn(element: Element): string {
  const selection = getSelection();
  const isInside = element.contains(selection?.anchorNode ?? null) && element.contains(selection?.focusNode ?? null);
  return isInside ? selectedText() : "";
}
