import type { Conversation } from "./openDialog.ts";

/** Lets plugins insert text into the input. */
export function addPluginComposerApi(conversation: Conversation): void {
  const { root, input } = conversation;
  root.$on("pluginComposerState", () => conversation.isVisible);
  root.$on("pluginComposerInsert", (_event, [text, { dialogId, byUser }]) => {
    if (dialogId && dialogId !== conversation.dialog?.id) return "dialog is not active";
    if (!conversation.isVisible) return "composer is not available";
    const end = input.value.length;
    const isAtEnd = input.selectionStart === end;
    // These events store the draft and let the user undo the text, as after typing.
    input.dispatchEvent(new InputEvent("beforeinput", { data: text }));
    input.setRangeText(text, end, end, isAtEnd ? "end" : "preserve");
    input.dispatchEvent(new InputEvent("input"));
    const isWritingElsewhere = document.activeElement?.matches("input, textarea") && document.activeElement !== input;
    if (byUser || !isWritingElsewhere) conversation.focus();
    return undefined;
  });
}
