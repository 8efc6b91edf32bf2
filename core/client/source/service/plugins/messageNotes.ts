/** Lets plugins read the messages in the page, and put notes under them. */
import type { MessageNote, PluginMessage } from "../../../modules/cmd/pluginRecords.ts";
import { drawRaw } from "../../../modules/ovtools/ovRenderer/longTexts.ts";
import { can } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { type DrawnMessage, drawnMessage, textOf } from "../ovMessageRender/drawnMessages.ts";
import type { OvMessageRender } from "../ovMessageRender/index.ts";

const noteClass = "ov-plugin-msg-note";

/** Returns a message that is in the page. Throws if it isn't, or if plugins may not read its type. */
function findMessage({ framesList }: OvMessageRender, dialogId: string, index: number): DrawnMessage {
  const message = drawnMessage(framesList.get(dialogId, true), index);
  if (!message) throw new Error("message not in DOM");
  if (!can(message.type, "plugins")) throw new Error("unsupported message type");
  return message;
}

export function getMessage(
  renderer: OvMessageRender,
  pluginId: string,
  dialogId: string,
  index: number,
): PluginMessage & { annotated: boolean } {
  const message = findMessage(renderer, dialogId, index);
  return { ...forPlugins(message), annotated: noteOf(message, pluginId) !== null };
}

export function forPlugins(message: DrawnMessage): PluginMessage {
  const { index, type, uin } = message;
  const text = textOf(message).replace(/\n{2,}/g, "\n");
  return { msgIdx: index, msgType: type, uin, own: ovService.IM(uin), text };
}

export const noteOf = ({ element }: DrawnMessage, pluginId: string): Element | null =>
  element.querySelector(`.${noteClass}[data-plugin="${CSS.escape(pluginId)}"]`);

/** Puts a note under a message. It replaces the plugin's earlier one; without a note that is only removed. */
export function annotate(
  renderer: OvMessageRender,
  pluginId: string,
  dialogId: string,
  index: number,
  note: unknown,
): void {
  const message = findMessage(renderer, dialogId, index);
  noteOf(message, pluginId)?.remove();
  if (note) {
    const drawn = drawNote(pluginId, note as MessageNote);
    const place = message.element.querySelector(".emjPlace");
    if (place) place.before(drawn);
    else message.element.append(drawn);
  }
}

function drawNote(pluginId: string, { label, text, hideOriginal }: MessageNote): HTMLElement {
  const note = document.createElement("div");
  note.className = noteClass;
  note.dataset.plugin = pluginId;
  if (hideOriginal) note.dataset.hideOriginal = "1";
  for (const [part, content] of [
    ["label", label],
    ["text", text],
  ] as const) {
    const element = document.createElement("span");
    element.className = `${noteClass}-${part}`;
    // Limited like a message: translations, for example, are as long as the original.
    element.innerHTML = drawRaw(String(content ?? "")).text;
    note.append(element);
  }
  return note;
}

/** Removes the plugin's notes, in one dialog or in all. */
export function clearNotes({ framesList }: OvMessageRender, pluginId: string, dialogId?: string): { count: number } {
  const frames = dialogId === undefined ? framesList.all() : [framesList.get(dialogId, true)];
  const selector = `.${noteClass}[data-plugin="${CSS.escape(pluginId)}"]`;
  const notes = frames.flatMap((frame) => [...(frame?.container.querySelectorAll(selector) ?? [])]);
  for (const note of notes) note.remove();
  return { count: notes.length };
}

/** Removes all notes of a message whose text was edited: they refer to the old one. */
export function dropNotes(message: Element): void {
  for (const note of message.querySelectorAll(`.${noteClass}`)) note.remove();
}
