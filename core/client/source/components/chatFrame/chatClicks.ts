import { CMD } from "../../../modules/cmd/cmd.ts";
import { bundleClicks } from "../../../modules/ovtools/files/ovBundleFilesWriter.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { openPersonalContacts } from "../../../modules/ovtools/ovRenderer/noticeBodies.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { messageAround, messageBeside } from "../../service/ovMessageRender/drawnMessages.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { openPersonMenu } from "../main/personMenu.ts";
import { focusMessage } from "./messageKeys.ts";
import type { MessageMenu } from "./messageMenu.ts";
import type { Conversation } from "./openDialog.ts";

/** What a click inside a message does, by the class of what was clicked. */
type ClickTable = Record<string, (element: Element, event: MouseEvent) => void>;

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface RootMembers {
    /** Units that draw something into messages add what a click on it does. */
    inChatClick: ClickTable;
  }
}

declare module "../main/rootMembers.ts" {
  interface UserActions {
    /** Opens the menu of a message's author at his name; false when he has none there. */
    userMenu?(name: Element): boolean;
  }
}

const highlightTime = 1500;

export function listenToClicks(conversation: Conversation, output: HTMLElement, menu: MessageMenu): void {
  const { root } = conversation;

  root.inChatClick = {
    msgMenu(button) {
      // The button itself is seen only while the mouse is over the message: a menu would close with it.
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
      // A forwarded answer quotes what was said where it comes from.
      if (author.closest(".messageText")?.querySelector(".fwdBadge")) return;
      const quoted = messageBeside(author, Number(author.getAttribute("Idx")))?.element;
      quoted?.scrollIntoView({ behavior: "smooth", block: "center" });
      quoted?.classList.add("quotedMsgHighlight");
      // Whoever came with the keys goes on from there.
      if (quoted && !detail) focusMessage(quoted, { preventScroll: true });
      setTimeout(() => quoted?.classList.remove("quotedMsgHighlight"), highlightTime);
    },
    fwdBadge(badge) {
      const number = (name: string) => Number(badge.getAttribute(name));
      const id = number("srcid");
      // From a dialog with this user only his partner can forward, for whom it is the one with him.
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
    else toast(ovService.Lang(991));
  }

  function insertName(name: string): void {
    const { input } = conversation;
    // The author of a message that was found in the history.
    if (!conversation.isVisible) root.leavePage();
    input.setSelectionRange(input.selectionEnd, input.selectionEnd);
    conversation.insert(`${/\S$/.test(input.value.slice(0, input.selectionEnd)) ? " " : ""}@${name} `);
  }

  root.userActions.userMenu = (name) => {
    const uin = Number(name.getAttribute("uin"));
    const { dialog } = conversation;
    // A name that was selected is to be copied.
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
    // After a look at what the mouse has opened, Enter sends what is written, and doesn't open the same again.
    if (event.detail && (event.target as Element).closest(openers)) conversation.focus();
    clickInMessages(root, output, event);
  });
  // The menu gives the keyboard back to where it was before: to the input, and not to what it was opened on.
  output.addEventListener("mousedown", (event) => event.button === 2 && event.preventDefault());

  // Messages are seen in the search of the history, too.
  document.body.addEventListener("contextmenu", (event) => {
    const target = event.target as Element;
    // There the browser's own menu has something to offer.
    if (event.shiftKey || target.closest(".ovPlayer")) return;
    const name = target.closest("._messageUserName");
    const isOpen = name ? root.userActions.userMenu?.(name) : menu.open(target, { x: event.clientX, y: event.clientY });
    if (isOpen) event.preventDefault();
  });
}

/** What opens something: outside the page, in a dialog, or in the place of what was clicked. */
const openers =
  "a, .bundleFilesDir, .downloadFile, .ovPlayer__download, .openInFolder, .bundleFilesDownloadAll, .bundleFilesShowInFolder";

/** Does what a click in drawn messages means, wherever they are shown. */
export function clickInMessages(
  { inChatClick }: Pick<RootScope, "inChatClick">,
  output: Element,
  event: MouseEvent,
): void {
  // Many people double-click whatever they want to open, and want it once.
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
