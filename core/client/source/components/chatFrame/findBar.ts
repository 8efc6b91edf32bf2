import { text } from "../../ui/texts.ts";
import "@vaadin/text-field";
import { html } from "lit";
import { OvTextFinder } from "../../../modules/ovtools/widgets/textFinder.ts";
import { strips } from "../../service/contributionPoints.ts";
import { ovConst } from "../../service/ovConst.ts";
import { toolButton } from "../../ui/elements.ts";
import type { Conversation } from "./openDialog.ts";

interface FindBar {
  /** Opens the bar, or focuses it again. */
  open(): void;
  close(): void;
}

/** The bar that searches in the loaded messages of the open dialog. */
export function findBar(conversation: Conversation): FindBar {
  const { root } = conversation;
  const finder = new OvTextFinder();
  const field = document.createElement("vaadin-text-field");
  field.id = "searchChatTextChatFrame";
  let isOpen = false;

  function find(): void {
    const { frame } = conversation;
    // Lays out all messages first, since some may be folded.
    frame?.layOut();
    if (frame) finder.find(frame.container, field.value);
    strips.changed();
  }

  function close(): void {
    if (!isOpen) return;
    isOpen = false;
    root.hotKeyDispatcher.removePreset(field.id);
    field.value = "";
    finder.clear();
    strips.changed();
  }

  function leave(): void {
    close();
    conversation.focus();
  }

  strips.add({
    id: "searchWrapperChatFrame",
    group: "above",
    order: 3,
    fits: () => isOpen,
    draw() {
      field.placeholder = text("conversation.find");
      field.accessibleName = field.placeholder;
      return html`${field}<output id="foundTexts">${finder.result}</output>
        ${toolButton({ id: "btnCloseSearchTextChatFrame", icon: "times", label: text("close"), run: leave })}`;
    },
  });
  const { enter, esc } = ovConst.keyCodes;
  const { hotKeyDispatcher } = root;
  hotKeyDispatcher.addPreset("ChatFramefind", [{ key: enter, func: find }], field);
  // Esc closes what was used last: registered again with each focus, the bar comes before a reply, an edit or a map.
  field.addEventListener("focusin", () => {
    hotKeyDispatcher.removePreset(field.id);
    hotKeyDispatcher.addPreset(field.id, [{ key: esc, func: leave, lockPrev: true }], document);
  });

  return {
    open() {
      if (!conversation.isVisible) return;
      isOpen = true;
      strips.changed();
      // Runs after the bar is drawn, but before the next keystroke, which must not go into the message.
      queueMicrotask(() => {
        field.focus();
        (field.inputElement as HTMLInputElement | undefined)?.select();
      });
    },
    close,
  };
}
