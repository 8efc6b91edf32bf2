/*
 * Collects messages that are drawn in the page and passes them to the background processes of
 * subscribed plugins. New messages come in through `add`, older ones through `replay`; both end in
 * `#add`, which queues them by plugin and dialog. A full batch goes out at once, and a shared
 * timer sends the rest.
 */
import { ovPluginMsg } from "../../../modules/cmd/pluginMsg.ts";
import type { PluginMessageItem } from "../../../modules/cmd/pluginRecords.ts";
import { can } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { messageAround } from "../ovMessageRender/drawnMessages.ts";
import type { OvMessageRender } from "../ovMessageRender/index.ts";
import type { RenderedMessage } from "../ovMessageRender/records.ts";
import { tellPluginHost } from "./hostChannel.ts";
import { dropNotes, forPlugins, noteOf } from "./messageNotes.ts";

/**
 * If 120 messages of one dialog arrive in one go, two batches of 50 are sent immediately and the
 * last 20 when the timer fires.
 */
const batchSize = 50;
const batchDelayMs = 50;

/** Sends drawn messages in batches to the plugins that have subscribed to them. */
export class MessageStream {
  readonly #renderer: OvMessageRender;
  /** The pending batches: plugin id, then dialog id. */
  readonly #subscribers = new Map<string, Map<string, PluginMessageItem[]>>();
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(renderer: OvMessageRender) {
    this.#renderer = renderer;
  }

  /**
   * Subscribing twice keeps what is pending; unsubscribing discards it unsent.
   */
  setSubscribed(pluginId: string, isOn: boolean): void {
    if (!isOn) this.#subscribers.delete(pluginId);
    else if (!this.#subscribers.has(pluginId)) this.#subscribers.set(pluginId, new Map());
  }

  add({ state, frame, history, node, ...about }: RenderedMessage): void {
    // Comes before the check for subscribers, because plugins that don't read the stream can have
    // notes too.
    if (state === "edited" && node) dropNotes(node);
    if (!this.#subscribers.size) return;
    const message = node && messageAround(node);
    // Without an element in the page the message is still reported, but with an empty text.
    const text = message ? forPlugins(message).text : "";
    for (const id of this.#subscribers.keys()) this.#add(id, frame, { ...about, state, history, text });
  }

  /** Sends the messages in the page again, newest first, except those that have a note of the plugin. */
  replay(pluginId: string, dialogId: string): { count: number } {
    if (!this.#subscribers.has(pluginId)) throw new Error("not subscribed");
    // A dialog that has no frame gives an empty list, and so a count of 0.
    const nodes = [...(this.#renderer.framesList.get(dialogId, true)?.container.children ?? [])].reverse();
    let count = 0;
    for (const node of nodes) {
      const message = messageAround(node);
      if (!message || !can(message.type, "plugins") || noteOf(message, pluginId)) continue;
      this.#add(pluginId, dialogId, { ...forPlugins(message), state: "new", history: true });
      count++;
    }
    return { count };
  }

  #add(pluginId: string, dialogId: string, item: PluginMessageItem): void {
    const dialogs = this.#subscribers.get(pluginId);
    const items = [...(dialogs?.get(dialogId) ?? []), item];
    dialogs?.set(dialogId, items);
    if (items.length >= batchSize) this.#send(pluginId, dialogId);
    // A running timer isn't restarted, so a steady flow of messages can't put off the sending: an
    // item waits about 50 ms at most.
    this.#timer ??= setTimeout(() => {
      // Cleared first, so that the next item starts a new timer.
      this.#timer = undefined;
      for (const [id, pending] of this.#subscribers) for (const dialog of [...pending.keys()]) this.#send(id, dialog);
    }, batchDelayMs);
  }

  #send(pluginId: string, dialogId: string): void {
    const dialogs = this.#subscribers.get(pluginId);
    const items = dialogs?.get(dialogId);
    // Removed before sending, so that no item goes out twice and the next one starts a new batch.
    dialogs?.delete(dialogId);
    if (!items?.length) return;
    const { messageRendered } = ovPluginMsg.std;
    const payload = { dialogId, items };
    tellPluginHost({ pluginId, src: "host", dst: "bg", type: messageRendered, payload });
  }
}
