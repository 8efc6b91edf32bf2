import type { HostMessage } from "../../../modules/cmd/channels.ts";
import { CMD, commandCode } from "../../../modules/cmd/cmd.ts";
import { isSecretCMD, withoutCredential } from "../../../modules/cmd/secretCommands.ts";
import type { AnswerCallback, CommandArgument } from "../../../modules/ovtools/other/commands.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ObjToString, StringToObj } from "../../../modules/ovtools/ovService/base/data.ts";
import { runUnsolicited } from "../../ui/keyboardFocus.ts";
import { ovConst } from "../ovConst.ts";
import { responseOf, type ServerMessages, serverMessages } from "../serverMessages/index.ts";
import { CommandQueue, type Pace } from "./commandQueue.ts";
import { failureHandlers } from "./failures.ts";
import { hostHandlers } from "./hostHandlers.ts";
import type { HostHandlers, HubContext, LoginStatistics, ServerHandlers, SpecialSenders } from "./hub.ts";
import { PendingCallbacks, uncorrelatedResponses } from "./pendingCallbacks.ts";
import { serverHandlers } from "./serverHandlers.ts";
import { sessionSenders } from "./sessionSenders.ts";
import { sessionHandlers } from "./sessionStart.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** The page is ready for the host's messages. */
    prepareHost(): void;
    /** What "traffic_log" carries: one of `traffic_type`. */
    traffic_view(mode: number): void;
    /** A command that passed, for whoever watches the traffic. */
    traffic_log(isIncoming: boolean, text: string): void;
  }
}

interface HubParts {
  statistics?: LoginStatistics;
  /** When incoming commands run. By default they leave the page time to draw and to handle input. */
  pace?: Pace;
}

type Incoming = [code: string, ...data: unknown[]];

const requestOf = new Map<string, string>(Object.entries(responseOf).map(([request, reply]) => [reply, request]));

function read(code: string, data: unknown): unknown {
  return serverMessages[code as keyof ServerMessages](StringToObj(data));
}

/**
 * The command hub: every command of the page passes here on its way out, and every command that arrives finds its
 * handler, or the callback that waits for it, here.
 */
export class OvCmdParser {
  readonly #context: HubContext;
  readonly #specialSenders: SpecialSenders;
  readonly #incomingHandlers: ServerHandlers;
  readonly #hostHandlers: HostHandlers;
  /** Everything that the server sends, answers included. */
  readonly #incoming: CommandQueue;
  #trafficMode: number = ovConst.traffic_type.off;

  constructor(connect: HubContext["connect"], root: RootScope, { statistics, pace }: HubParts = {}) {
    this.#incoming = new CommandQueue(pace);
    const callbacks = new PendingCallbacks();
    const context: HubContext = { root, connect, callbacks, statistics };
    const failures = failureHandlers(context);
    this.#context = context;
    this.#specialSenders = sessionSenders(context);
    this.#incomingHandlers = { ...serverHandlers(context), ...sessionHandlers(context), ...failures.server };
    this.#hostHandlers = { ...hostHandlers(context), ...failures.host };

    root.$on("traffic_view", (_, [mode]) => {
      this.#trafficMode = mode;
    });
    root.$on("prepareHost", () => this.#openChannels());
  }

  /** Sends a plain server command; true when it has a sender of its own, or is none. */
  MultiSender(code: string, ...args: CommandArgument[]): boolean {
    if (code in this.#specialSenders || !commandCode(code)) return true;
    const payload = args.join("\r");
    this.#context.connect.SendDataToServer({ CMD: code, Data: payload });
    this.#mirror(false, code, payload);
    // The server reads in order, so its pong tells that it has read what came before.
    const { root, callbacks } = this.#context;
    if (uncorrelatedResponses.has(code))
      root.SendCMDToServer([CMD.cs_ping2, ovConst.SessionID, callbacks.onRead(code)]);
    return false;
  }

  /** Runs the sender of an outgoing command immediately, and queues an incoming one for its handler. */
  runCmd(isSend: boolean, command: Incoming): void {
    const where = isSend ? "SendCMDToServer" : "ProcessCMD";
    if (!Array.isArray(command)) {
      console.error(`${where}: no incoming arguments`);
      return;
    }
    const [code, ...args] = command;
    if (!(code in (isSend ? this.#specialSenders : this.#incomingHandlers))) {
      console.warn(`${where}:${code} not found!`);
    } else if (isSend) {
      (this.#specialSenders[code] as (...args: unknown[]) => void)(...args);
    } else {
      this.#incoming.add(code, () => this.#handle(code, args));
    }
  }

  /** Queues a reply for the callback that waits for it. Returns true if the command needs a handler instead. */
  MultiParser(code: string, data: unknown): boolean {
    const request = code in this.#incomingHandlers ? undefined : requestOf.get(code);
    if (!request) return true;
    this.#incoming.add(code, () => {
      this.#context.root.$broadcast("hidelockInterface");
      runUnsolicited(() => this.#context.callbacks.resolve(request, read(code, data)));
      this.#mirror(true, code, data);
    });
    return false;
  }

  /** Keeps the function that closes a command for its answer; true when there was one. */
  addCustomCbCMD(code: string, ...args: unknown[]): true | undefined {
    const callback = args.at(-1);
    if (typeof callback !== "function") return undefined;
    this.#context.callbacks.add(code, callback as AnswerCallback<unknown>, args);
    return true;
  }

  /** The answer, should it still come, is not for this function any more. */
  forgetRequest(code: string, callback: unknown): void {
    this.#context.callbacks.takeFirst(code, (waiting) => waiting === callback);
  }

  /** Called when the session ends: what its server still had to say must not reach the next one. */
  forgetServerRequests(): void {
    this.#incoming.clear();
    this.#context.callbacks.forgetAll();
  }

  #handle(code: string, args: unknown[]): void {
    this.#mirror(true, code, args);
    const handler = this.#incomingHandlers[code as keyof ServerMessages] as (message: unknown) => void;
    // Nothing of it takes the keyboard, unless its user waits for that.
    runUnsolicited(() => handler(read(code, args[0] ?? "")));
  }

  #openChannels(): void {
    orvaneHost.fixZoom();
    orvaneHost.on("ec_CMD", (message) => this.#receiveFromHost(message));
    orvaneHost.on("sc_CMD", (message) => {
      const [first] = Object.entries(message);
      if (first) this.#context.root.ProcessCMD(first);
    });
  }

  #receiveFromHost([code, data]: HostMessage): void {
    const handler = this.#hostHandlers[code] as ((data: unknown) => void) | undefined;
    if (handler) handler(data);
    else console.warn(`ProcessCMD:${code} not found!`);
  }

  #mirror(isIncoming: boolean, code: string, data: unknown): void {
    const { off, all } = ovConst.traffic_type;
    if (this.#trafficMode === off) return;
    let text = code;
    if (this.#trafficMode === all) {
      const body = ObjToString(data ?? "");
      text += isSecretCMD(code) ? ` (${body.length})` : withoutCredential(body);
    }
    this.#context.root.$broadcast("traffic_log", [isIncoming, text]);
  }
}
