import type { HostMessage } from "../../../modules/cmd/channels.ts";
import { CMD, commandCode } from "../../../modules/cmd/cmd.ts";
import { isSecretCMD, withoutCredential } from "../../../modules/cmd/secretCommands.ts";
import type { AnswerCallback, CommandArgument } from "../../../modules/ovtools/other/commands.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ObjToString, StringToObj } from "../../../modules/ovtools/ovService/base/data.ts";
import { byItself } from "../../ui/keyboard.ts";
import { ovConst } from "../ovConst.ts";
import { answeredBy, type ServerMessages, serverMessages } from "../serverMessages/index.ts";
import { failureHandlers } from "./failures.ts";
import { hostHandlers } from "./hostHandlers.ts";
import type { HostHandlers, HubContext, LoginStatistics, ServerHandlers, SpecialSenders } from "./hub.ts";
import { namelessAnswers, PendingCallbacks } from "./pendingCallbacks.ts";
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
}

type Incoming = [code: string, ...data: unknown[]];

const requestOf = new Map<string, string>(Object.entries(answeredBy).map(([request, reply]) => [reply, request]));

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
  readonly #queue: Incoming[] = [];
  #busy = false;
  #trafficMode: number = ovConst.traffic_type.off;

  constructor(connect: HubContext["connect"], root: RootScope, { statistics }: HubParts = {}) {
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
    if (namelessAnswers.has(code)) root.SendCMDToServer([CMD.cs_ping2, ovConst.SessionID, callbacks.onRead(code)]);
    return false;
  }

  /** Runs the sender of an outgoing command at once, or the handler of an incoming one when its turn has come. */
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
    } else if (this.#busy) {
      this.#queue.push(command);
    } else {
      this.#handle(code, args);
    }
  }

  /** Gives a reply to the callback that waits for it; true when the command is more than a reply. */
  MultiParser(code: string, data: unknown): boolean {
    const request = code in this.#incomingHandlers ? undefined : requestOf.get(code);
    if (!request) return true;
    this.#context.root.$broadcast("hidelockInterface");
    byItself(() => this.#context.callbacks.resolve(request, read(code, data)));
    this.#mirror(true, code, data);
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

  forgetServerRequests(): void {
    this.#context.callbacks.forgetAll();
  }

  #handle(code: string, args: unknown[]): void {
    this.#busy = true;
    this.#mirror(true, code, args);
    try {
      const handler = this.#incomingHandlers[code as keyof ServerMessages] as (message: unknown) => void;
      // Nothing of it takes the keyboard, unless its user waits for that.
      byItself(() => handler(read(code, args[0] ?? "")));
    } catch (error) {
      // The commands behind it must still get their turn.
      console.error(`The handler of the server command ${code} failed: ${(error as Error).stack}`);
    }
    this.#release();
  }

  /** One waiting command per turn of the event loop, so that a burst of them leaves the page time to draw. */
  #release(): void {
    if (!this.#queue.length) {
      this.#busy = false;
      return;
    }
    setTimeout(() => {
      const [code, ...args] = this.#queue.shift() as Incoming;
      this.#handle(code, args);
    }, 1);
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
