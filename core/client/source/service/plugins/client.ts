/*
 * Connects events of the page and messages of the plugin host to the plugins that are active in
 * this window. Page events enter through `handlers`, and envelopes from the host go through
 * `#receive`, which routes them by type and destination. An activation creates an `ActivePlugin`
 * and hooks it into the message stream and the contributions; a deactivation undoes that, partly
 * through the plugin's `leaving` signal. Requests addressed to "host" run a window call and are
 * answered with an ack that carries the same `reqId`. The helper objects share the state of this
 * client, such as the map of active plugins and the limiter.
 */
import { ovPluginMsg, type PluginEnvelope } from "../../../modules/cmd/pluginMsg.ts";
import type { DialogContext, PluginActivation } from "../../../modules/cmd/pluginRecords.ts";
import type { EventHandlers } from "../../../modules/ovtools/other/lazy.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../ovConst.ts";
import type { OvMessageRender } from "../ovMessageRender/index.ts";
import { ActivePlugin } from "./activePlugin.ts";
import { PluginContributions } from "./contributions.ts";
import { PluginDownloads } from "./downloads.ts";
import { askPluginHost, debug, settleRequest, tellPluginHost } from "./hostChannel.ts";
import type { pluginEvents } from "./index.ts";
import { clearNotes } from "./messageNotes.ts";
import { MessageStream } from "./messageStream.ts";
import { NotificationLimiter } from "./notificationLimiter.ts";
import { PluginPanels } from "./panels.ts";
import { windowCalls } from "./windowCalls.ts";

const { ack, contextChanged, health, messageStream } = ovPluginMsg.std;
// Lets the scripts of plugins' screens use the message constants.
Object.assign(globalThis, { ovPluginMsg });

/** The page's side of the plugin system. */
export class PluginClient {
  readonly root: RootScope;
  readonly renderer: OvMessageRender;
  readonly active = new Map<string, ActivePlugin>();
  readonly downloads = new PluginDownloads();
  /**
   * Field initializers run before the constructor body, so `root`, `renderer` and `stream` aren't
   * set yet. A constructor that gets `this` here may only store it, as `PluginContributions` does.
   */
  readonly contributions = new PluginContributions(this);
  readonly panels = new PluginPanels(this);
  readonly stream: MessageStream;
  readonly limiter = new NotificationLimiter();
  /**
   * The context reported last. While it is undefined, the first check always finds a change,
   * because a missing dialog is `null` and not `undefined`.
   */
  #lastContext: DialogContext | undefined;
  #isStarted = false;

  constructor(root: RootScope, renderer: OvMessageRender) {
    this.root = root;
    this.renderer = renderer;
    this.stream = new MessageStream(renderer);
  }

  /** The handlers of the events in `pluginEvents`. */
  readonly handlers: EventHandlers<(typeof pluginEvents)[number]> = {
    showChatWrapper: () => this.#start(),
    "pluginClient.contextDirty": () => this.#checkContext(),
    "pluginClient.envelope": (envelope) => this.#receive(envelope),
    "pluginClient.messageRendered": (message) => this.stream.add(message),
    "pluginClient.openSettings": (id, failed) => {
      this.panels.open(id, "settings", true).catch(({ message }: Error) => failed(message));
    },
  };

  /** Returns which dialog is open, and whether the user can write in it. */
  context = (): DialogContext => ({
    dialogId: this.root.GetChatTypeID() || null,
    composerAvailable: this.root.$broadcast("pluginComposerState") ?? false,
  });

  /** Activates the plugins once per page load. After a reconnect they are still active. */
  #start(): void {
    if (this.#isStarted) return;
    // Set before the request is sent, so that a second event during the wait doesn't activate the
    // plugins twice. A failed request is only logged; later events don't repeat it.
    this.#isStarted = true;
    // Deferred, so that the user's dialogs are loaded first.
    requestIdleCallback(
      () => {
        askPluginHost("manager.activateEnabled", { lang: ovConst.Lang }).catch(({ message }: Error) => {
          console.error(`[plugins] activateEnabled failed: ${message}`);
        });
      },
      { timeout: 2000 },
    );
  }

  #receive(envelope: PluginEnvelope): void {
    const { type, pluginId = "", dst, payload } = envelope;
    const about = (payload ?? {}) as { id?: string; enabled?: boolean };
    // An ack that matches no pending request isn't dropped here: it goes on through the branches
    // below.
    if (type === ack && settleRequest(envelope)) return;
    // The order matters: these control types are matched whatever their `dst` is, then come
    // requests to the host, then downloads. What is left goes to the plugin itself, or nowhere if
    // it isn't active.
    if (type === "activate") this.#activate(payload as PluginActivation);
    else if (type === "deactivate") this.#deactivate(String(about.id));
    else if (type === health) this.root.$broadcast("pluginClient.health", [pluginId]);
    else if (type === messageStream) this.stream.setSubscribed(String(about.id), about.enabled === true);
    else if (dst === "host") void this.#answer(envelope);
    else if (type.startsWith("svc.download.")) this.downloads.handle(envelope);
    else this.active.get(pluginId)?.tell(type, payload);
  }

  #activate(about: PluginActivation): void {
    const { id, messageStream: reads } = about;
    // An activation can arrive for a plugin that is still active. The old instance must go first:
    // its abort listeners delete controls by key, and would otherwise remove the new ones, which
    // have the same keys.
    this.#deactivate(id);
    debug(`[plugin:${id}] activated (renderer)`);
    const plugin = new ActivePlugin(about);
    this.active.set(id, plugin);
    // Must come before the message about the context below: a replay throws for a plugin that
    // isn't subscribed.
    this.stream.setSubscribed(id, reads);
    this.contributions.add(plugin);
    const payload = this.context();
    // The plugin may want to replay the messages that were drawn before it was active.
    if (reads && payload.dialogId && this.renderer.framesList.get(payload.dialogId, true)) {
      tellPluginHost({ pluginId: id, src: "ui", dst: "bg", type: contextChanged, payload });
    }
  }

  #deactivate(id: string): void {
    const plugin = this.active.get(id);
    if (!plugin) return;
    debug(`[plugin:${id}] deactivated (renderer)`);
    this.active.delete(id);
    this.stream.setSubscribed(id, false);
    clearNotes(this.renderer, id);
    // Abort listeners run synchronously, so the plugin's controls and timers are gone when this
    // returns.
    plugin.leaving.abort();
    // Gets the plugin object, since its id can no longer be looked up in `active`.
    void this.panels.closeAll(plugin);
  }

  /** Handles a request from a plugin's background process. */
  async #answer({ pluginId = "", type, payload, reqId }: PluginEnvelope): Promise<void> {
    const answer: PluginEnvelope = { pluginId, src: "ui", dst: "bg", type: ack, ...(reqId !== undefined && { reqId }) };
    try {
      // Both checks are inside the `try`, so that an unknown call or an exceeded limit reaches the
      // plugin as the `error` of its ack.
      if (!isWindowCall(type)) throw new Error(`unsupported renderer Host API: ${type}`);
      this.limiter.checkLimit(pluginId, type);
      const result = await windowCalls[type](this, pluginId, (payload ?? {}) as object, false);
      tellPluginHost({ ...answer, payload: result });
    } catch (failure) {
      tellPluginHost({ ...answer, payload: null, error: (failure as Error).message });
    }
  }

  #checkContext(): void {
    const context = this.context();
    const { dialogId, composerAvailable } = this.#lastContext ?? {};
    // If dialog "a" is reported as writable and the next check finds the same, nothing is sent;
    // once the input becomes unavailable, the host and the active plugins are told.
    if (dialogId === context.dialogId && composerAvailable === context.composerAvailable) return;
    this.#lastContext = context;
    tellPluginHost({ pluginId: "", src: "ui", dst: "host", type: contextChanged, payload: context });
    for (const plugin of this.active.values()) plugin.tell(contextChanged, context);
  }
}

/**
 * Counts own properties only, so that an inherited name such as "toString" isn't taken for a call.
 */
const isWindowCall = (type: string): type is keyof typeof windowCalls => Object.hasOwn(windowCalls, type);
