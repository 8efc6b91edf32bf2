import { CMD } from "../../../modules/cmd/cmd.ts";
import { bundleClicks } from "../../../modules/ovtools/files/ovBundleFilesWriter.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { openPersonalContacts } from "../../../modules/ovtools/ovRenderer/serverEvents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { messageAround, messageBeside } from "../../service/ovMessageRender/drawnMessages.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { openPersonMenu } from "../main/personMenu.ts";
import { focusMessage } from "./messageKeys.ts";
import type { MessageMenu } from "./messageMenu.ts";
import type { Conversation } from "./openDialog.ts";

/** Handlers for clicks in messages, by the class of the clicked element. */
type ClickTable = Record<string, (element: Element, event: MouseEvent) => void>;

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface RootMembers {
    /** Units that draw elements into messages add their click handlers here. */
    inChatClick: ClickTable;
  }
}

declare module "../main/rootMembers.ts" {
  interface UserActions {
    /** Opens the menu of a message's author beside their name. Returns false if there is none. */
    userMenu?(name: Element): boolean;
  }
}

const highlightMs = 1500;

export function listenToClicks(conversation: Conversation, output: HTMLElement, menu: MessageMenu): void {
  const { root } = conversation;

  root.inChatClick = {
    msgMenu(button) {
      // Opened at a position, because the button is only visible while the mouse is over the message, and its menu
      // would close with it.
      const { left: x, bottom: y } = button.getBoundingClientRect();
      menu.open(button, { x, y });
    },
    emjClick(picture) {
      const message = messageAround(picture);
      if (message) menu.react(message, picture.getAttribute("code") ?? "");
      conversation.focus();
    },
    _messageUserName: (name) => void root.userActions.userMenu?.(name),
    quoteUserName(author, { detail }) {
      // A forwarded reply quotes a message of the dialog from which it was forwarded.
      if (author.closest(".messageText")?.querySelector(".fwdBadge")) return;
      const quoted = messageBeside(author, Number(author.getAttribute("Idx")))?.element;
      quoted?.scrollIntoView({ behavior: "smooth", block: "center" });
      quoted?.classList.add("quotedMsgHighlight");
      // `detail` is 0 without a mouse. The arrow keys then go on from the quoted message.
      if (quoted && !detail) focusMessage(quoted, { preventScroll: true });
      setTimeout(() => quoted?.classList.remove("quotedMsgHighlight"), highlightMs);
    },
    fwdBadge(badge) {
      const number = (name: string) => Number(badge.getAttribute(name));
      const id = number("srcid");
      // The user's own ID stands for a private dialog with them, from which only their partner can have forwarded. For
      // the user that is the dialog with this partner.
      const partner = ovService.IM(id) ? messageAround(badge)?.uin : id;
      if (number("srcplace") === 1) root.$broadcast("OpenPrivate", [partner ?? id]);
      else if (number("srcconftype") !== CMD.confType.HIDDEN) root.$broadcast("OpenConf", [id]);
      else root.$broadcast("hasConf", [id, (isHeld) => openHidden(id, isHeld)]);
    },
    copyTextBtn: (button) => void ovService.copyTextToClipboard(button.getAttribute("txt") ?? ""),
    _openAction(link) {
      if (Number(link.getAttribute("action")) === openPersonalContacts)
        root.$broadcast("toggleTool", ["PersonalContacts"]);
    },
    ...bundleClicks,
  };

  function openHidden(uid: number, isHeld: boolean): void {
    if (isHeld) root.$broadcast("OpenConf", [uid]);
    else toast(text("conf.notJoinable"));
  }

  function insertName(name: string): void {
    const { input } = conversation;
    // The author's message was found in the history search, which covers the conversation.
    if (!conversation.isVisible) root.leavePage();
    input.setSelectionRange(input.selectionEnd, input.selectionEnd);
    conversation.insert(`${/\S$/.test(input.value.slice(0, input.selectionEnd)) ? " " : ""}@${name} `);
  }

  root.userActions.userMenu = (name) => {
    const uin = Number(name.getAttribute("uin"));
    const { dialog } = conversation;
    // The user has selected the name to copy it.
    const selection = getSelection();
    const isSelected = selection?.isCollapsed === false && name.contains(selection.focusNode);
    if (!dialog || isSelected || ovService.IM(uin) || dialog.id === "UIN-0") return false;
    const shownName = name.textContent?.trim() ?? "";
    openPersonMenu({ uin, name: shownName, inDialog: !dialog.isConference }, name, {
      first: [{ label: text("message.mention"), icon: "at", run: () => insertName(shownName) }],
    });
    return true;
  };

  output.addEventListener("click", (event) => {
    // After a mouse click that opens something, Enter sends the message and doesn't open the same again.
    if (event.detail && (event.target as Element).closest(openers)) conversation.focus();
    clickInMessages(root, output, event);
  });
  // Keeps the focus in the input, so that it returns there when the menu closes.
  output.addEventListener("mousedown", (event) => event.button === 2 && event.preventDefault());

  // On the body, because the history search shows messages, too.
  document.body.addEventListener("contextmenu", (event) => {
    const target = event.target as Element;
    // The browser's own menu has useful entries there.
    if (event.shiftKey || target.closest(".ovPlayer")) return;
    const name = target.closest("._messageUserName");
    const isOpen = name ? root.userActions.userMenu?.(name) : menu.open(target, { x: event.clientX, y: event.clientY });
    if (isOpen) event.preventDefault();
  });
}

/** Elements that open something when clicked: outside the page, in a dialog, or in their own place. */
const openers =
  "a, .bundleFilesDir, .downloadFile, .ovPlayer__download, .openInFolder, .bundleFilesDownloadAll, .bundleFilesShowInFolder";

/** Runs the click handler for an element in a message, in any view that shows messages. */
export function clickInMessages(
  { inChatClick }: Pick<RootScope, "inChatClick">,
  output: Element,
  event: MouseEvent,
): void {
  // Ignores the second click of a double click, so that nothing opens twice.
  if (event.detail > 1 && (event.target as Element).closest(openers)) {
    event.preventDefault();
    return;
  }
  for (let element = event.target as Element | null; element && element !== output; element = element.parentElement) {
    for (const name of element.classList) {
      const act = inChatClick[name];
      if (act) {
        act(element, event);
        return;
      }
    }
  }
}
