import {
  callsWithoutTimeout,
  ovPluginMsg,
  type PluginEnvelope,
  windowServed,
} from "../../client/modules/cmd/pluginMsg.ts";
import { info, logLevel, messageOf, warn } from "../quorlConsole.ts";
import { isObject } from "../text.ts";
import { CAP_CHAT_MESSAGES, canRun, hasCapability } from "./eligibility.ts";
import { hostCalls } from "./hostCalls.ts";
import { managerCalls } from "./manager.ts";
import type { PluginHost } from "./PluginHost.ts";

const { ack, contextChanged, health, lifecycle, messageRendered, messageStream } = ovPluginMsg.std;

/** Messages to the window that only the host may send, because they control plugins and requests named in them. */
const hostOnly = new Set<string>(["activate", "deactivate", messageStream, ack]);

type Work = () => unknown;

/**
 * Routes each message and enforces the rules: a process can only send for its own plugin, chat messages only reach
 * plugins with the capability to read them, and only the host activates and deactivates plugins.
 */
export class PluginRouting {
  readonly #host: PluginHost;
  /** The ID of the last dialog that was open. */
  #lastDialog = "";

  constructor(host: PluginHost) {
    this.#host = host;
  }

  /** Handles a message from the window. */
  onRenderMessage(envelope: unknown): void {
    if (!isEnvelope(envelope)) return;
    const { pluginId = "", type, dst } = envelope;
    if (type === messageRendered && !this.#mayRead(pluginId)) {
      info(`[plugin:${pluginId}] message.rendered dropped`, logLevel.L_Extended);
    } else if (dst === "bg") {
      if (type === ack) this.#host.processes.get(pluginId)?.asksUser.delete(String(envelope.reqId));
      this.deliver(pluginId, envelope);
    } else {
      void this.#answer(envelope, this.#workForWindow(pluginId, envelope), (answer) =>
        this.#host.options.toRender({ pluginId, src: "host", dst: "ui", ...answer }),
      );
    }
  }

  /** Handles a message from a plugin's process. */
  onBgMessage(ownerId: string, envelope: unknown): void {
    const { processes, options } = this.#host;
    if (!isEnvelope(envelope) || envelope.pluginId !== ownerId) {
      warn(`[plugin:${ownerId}] bg envelope owner mismatch — killing`);
      processes.get(ownerId)?.process.kill("spoke in the name of another plugin");
      return;
    }
    const { type, dst, payload } = envelope;
    if (type === lifecycle) {
      processes.setBusy(ownerId, isObject(payload) && payload.busy === true);
      return;
    }
    if (type === health) processes.report(ownerId, payload);

    if (dst === "ui" && hostOnly.has(type)) {
      warn(`[plugin:${ownerId}] host-only envelope from bg dropped: ${type}`);
    } else if (type === ack) {
      // Each process has its own list of requests, so that no plugin can answer for another.
      const isAwaited = processes.get(ownerId)?.requests.settle(envelope);
      if (!isAwaited) warn(`[plugin:${ownerId}] ack for foreign reqId ${envelope.reqId} — ignored`);
    } else if (dst === "ui") {
      options.toRender(envelope);
    } else if (dst === "host") {
      const work = this.#workForProcess(ownerId, envelope);
      if (work) {
        void this.#answer(envelope, work, (answer) =>
          processes.sendIfRunning(ownerId, { pluginId: ownerId, src: "host", dst: "bg", ...answer }),
        );
      }
    }
  }

  /** Sets whether the plugin receives the displayed messages. The setting persists. */
  setMessageStream(id: string, enabled: boolean): true {
    this.#requireReader(id);
    this.#host.registry.upsert(id, { messageStream: enabled });
    this.#host.toWindow(id, messageStream, { id, enabled });
    return true;
  }

  #workForWindow(pluginId: string, envelope: PluginEnvelope): Work {
    const { type, dst } = envelope;
    const payload = membersOf(envelope);
    if (dst === "host" && type === contextChanged) return () => this.#tellContext(payload);
    if (dst === "host" && isNamed(managerCalls, type)) {
      return () => managerCalls[type](this.#host, payload);
    }
    if (dst !== "host" || !isNamed(hostCalls, type)) return refusal("unsupported plugin message");
    return this.#host.registry.get(pluginId)
      ? () => hostCalls[type](this.#host, pluginId, payload)
      : refusal("unknown plugin");
  }

  /** Returns undefined if the window answers the request, or if no answer is expected. */
  #workForProcess(id: string, envelope: PluginEnvelope): Work | undefined {
    const { type, reqId } = envelope;
    if (isNamed(hostCalls, type)) return () => hostCalls[type](this.#host, id, membersOf(envelope));
    if (!isNamed(windowServed, type))
      return reqId === undefined ? undefined : refusal(`unsupported BG envelope: ${type}`);
    try {
      if (type.startsWith("message.")) this.#requireReader(id);
      if (callsWithoutTimeout.includes(type)) this.#host.processes.get(id)?.asksUser.add(String(reqId));
      this.#host.options.toRender(envelope);
      return undefined;
    } catch (failure) {
      return refusal(messageOf(failure));
    }
  }

  async #answer(
    { reqId }: PluginEnvelope,
    work: Work,
    send: (answer: Omit<PluginEnvelope, "pluginId">) => void,
  ): Promise<void> {
    const answer = { type: ack, ...(reqId !== undefined && { reqId }) };
    try {
      send({ ...answer, payload: await work() });
    } catch (failure) {
      send({ ...answer, payload: null, error: messageOf(failure) });
    }
  }

  /**
   * Sends a message to a plugin's process and records a failure in the plugin's health. A late answer to a request that
   * no longer exists is no failure.
   */
  deliver(id: string, envelope: PluginEnvelope): void {
    try {
      this.#host.processes.send(id, envelope);
    } catch (failure) {
      if (envelope.type !== ack) this.#host.health.set(id, { state: "error", lastError: messageOf(failure) });
    }
  }

  /** Notifies the plugins that have subscribed to the open dialog. */
  #tellContext(payload: Record<string, unknown>): void {
    const { registry, processes } = this.#host;
    const dialog = typeof payload.dialogId === "string" ? payload.dialogId : "";
    const isNew = dialog !== "" && dialog !== this.#lastDialog;
    if (isNew) this.#lastDialog = dialog;
    for (const { id, messageStream: hasStream } of registry.list()) {
      const envelope: PluginEnvelope = { pluginId: id, src: "host", dst: "bg", type: contextChanged, payload };
      const running = processes.get(id);
      const isSubscribed = running?.followsContext || (hasStream && (running || isNew) && this.#mayRead(id));
      if (!isSubscribed) continue;
      if (running) {
        running.process.send(envelope);
      } else {
        info(`[plugin:${id}] context.changed wakes bg (message stream)`, logLevel.L_Extended);
        this.deliver(id, envelope);
      }
    }
  }

  #mayRead(id: string): boolean {
    const gate = canRun(this.#host, id);
    return (
      gate.ok &&
      Boolean(gate.meta.messageStream) &&
      hasCapability(gate.manifest, CAP_CHAT_MESSAGES) &&
      !this.#host.activator.isDeactivating(id)
    );
  }

  #requireReader(id: string): void {
    const gate = canRun(this.#host, id);
    if (!gate.ok || !hasCapability(gate.manifest, CAP_CHAT_MESSAGES)) {
      throw new Error(`capability required: ${CAP_CHAT_MESSAGES}`);
    }
    if (this.#host.activator.isDeactivating(id)) throw new Error("plugin is deactivating");
  }
}

/** Other values are ignored. */
const isEnvelope = (value: unknown): value is PluginEnvelope => isObject(value) && typeof value.type === "string";

const membersOf = ({ payload }: PluginEnvelope): Record<string, unknown> => (isObject(payload) ? payload : {});

const isNamed = <Table extends object>(table: Table, name: string): name is string & keyof Table =>
  Object.hasOwn(table, name);

function refusal(message: string): Work {
  return () => {
    throw new Error(message);
  };
}
