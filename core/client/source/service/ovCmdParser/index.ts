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
import type { AllServerHandlers, HostHandlers, HubContext, LoginStatistics, SpecialSenders } from "./hub.ts";
import { PendingCallbacks, uncorrelatedRequests } from "./pendingCallbacks.ts";
import { serverHandlers } from "./serverHandlers.ts";
import { sessionSenders } from "./sessionSenders.ts";
import { sessionHandlers } from "./sessionStart.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** The page is ready for the host's messages. */
    prepareHost(): void;
    /** Selects what `traffic_log` reports: one of `traffic_type`. */
    traffic_view(mode: number): void;
    /** Reports a command to or from the server, for the terminal page. */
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
 * The command hub. It sends every command of the page, and passes every incoming one to its handler or to the callback
 * that waits for the response.
 */
export class OvCmdParser {
  readonly #context: HubContext;
  readonly #specialSenders: SpecialSenders;
  readonly #incomingHandlers: AllServerHandlers;
  readonly #hostHandlers: HostHandlers;
  /** Everything from the server, responses included. */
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

  /** Sends a plain server command. Returns true if the command needs a special sender instead, or is unknown. */
  MultiSender(code: string, ...args: CommandArgument[]): boolean {
    if (code in this.#specialSenders || !commandCode(code)) return true;
    const payload = args.join("\r");
    this.#context.connect.SendDataToServer({ CMD: code, Data: payload });
    this.#mirror(false, code, payload);
    // The server reads commands in order, so its pong acknowledges this one.
    const { root, callbacks } = this.#context;
    if (uncorrelatedRequests.has(code)) root.SendCMDToServer([CMD.cs_ping2, ovConst.SessionID, callbacks.onRead(code)]);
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

  /** Stores the callback at the end of a command until the response arrives. Returns true if there is one. */
  addCustomCbCMD(code: string, ...args: unknown[]): true | undefined {
    const callback = args.at(-1);
    if (typeof callback !== "function") return undefined;
    this.#context.callbacks.add(code, callback as AnswerCallback<unknown>, args);
    return true;
  }

  /** Removes a callback whose response isn't wanted any more. */
  forgetRequest(code: string, callback: unknown): void {
    this.#context.callbacks.takeFirst(code, (waiting) => waiting === callback);
  }

  /** Called when the session ends: its unhandled commands and responses must not reach the next one. */
  forgetServerRequests(): void {
    this.#incoming.clear();
    this.#context.callbacks.forgetAll();
  }

  #handle(code: string, args: unknown[]): void {
    this.#mirror(true, code, args);
    const handler = this.#incomingHandlers[code as keyof ServerMessages] as (message: unknown) => void;
    // What a command opens must not take the focus, unless the user is waiting for it.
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
