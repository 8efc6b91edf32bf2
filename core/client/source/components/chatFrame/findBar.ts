import { words } from "../../ui/texts.ts";
import "@vaadin/text-field";
import { html } from "lit";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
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
    frame?.fold();
    if (frame) finder.find(frame.container, field.value);
    strips.changed();
  }

  function close(): void {
    if (!isOpen) return;
    isOpen = false;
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
      field.placeholder = ovService.Lang(579);
      field.accessibleName = field.placeholder;
      return html`${field}<output id="foundTexts">${finder.result}</output>
        ${toolButton({ id: "btnCloseSearchTextChatFrame", icon: "times", label: words.close, run: leave })}`;
    },
  });
  const { enter, esc } = ovConst.keyCodes;
  const keys = [
    { key: enter, func: find },
    { key: esc, func: leave },
  ];
  // Registered again with each focus: a reply or edit, or a map, blocks the Esc of everything before it.
  field.addEventListener("focusin", () => root.hotKeyDispatcher.addPreset("ChatFramefind", keys, field));
  field.addEventListener("focusout", () => root.hotKeyDispatcher.removePreset("ChatFramefind"));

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
