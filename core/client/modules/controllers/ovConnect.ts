/**
 * Sends server commands to the host as text: a code, CR and data. The host answers some of them in the same format.
 * Messages that the server sends unasked use another channel.
 */
import { ovConst } from "../../source/service/ovConst.ts";
import type { HostBridge } from "../cmd/bridge.ts";
import { CMD } from "../cmd/cmd.ts";
import type { RootScope } from "../ovtools/other/ovComponents.ts";
import { ovService } from "../ovtools/ovService/ovServices.ts";

interface PingHandlers {
  /** Called when the pings were stopped for a reason, or when the host reported a server error. */
  onError?(reason: unknown): void;
  /** Called when the pings were stopped without a reason. */
  onStop?(): void;
}

type ReplyCallback = (data: string) => void;
type Channel = Pick<HostBridge, "send" | "on">;

export class OvConnect {
  readonly #root: Pick<RootScope, "SendCMDToServer" | "ProcessCMD">;
  readonly #host: Channel;
  readonly #replyCallbacks = new Map<string, { callback: ReplyCallback; needRemove: boolean }>();
  #handlers: PingHandlers = {};
  #timer: ReturnType<typeof setInterval> | null = null;

  constructor(root: Pick<RootScope, "SendCMDToServer" | "ProcessCMD">, host: Channel = orvaneHost) {
    this.#root = root;
    this.#host = host;
    host.on("scPostParser", (text) => this.#dispatch(text));
  }

  /** Sends a command. Objects in `Data` are sent as JSON. */
  SendDataToServer(request: string | { CMD: string; Data: unknown }): void {
    if (!request) {
      console.warn("SendDataToServer: _data is empty or undefined");
    } else if (typeof request === "string") {
      this.#host.send("csPostParser", request);
    } else if (request.Data === undefined || request.Data === "") {
      console.error('SendDataToServer: "Data" is undefined');
    } else {
      const data = ovService.isObject(request.Data) ? JSON.stringify(request.Data) : String(request.Data);
      this.#host.send("csPostParser", `${request.CMD}\r${data}`);
    }
  }

  /** Sets the callback for the host's direct responses to a command code. There is one callback per code. */
  SetCallBackFunctionByCMD(code: string, callback: ReplyCallback, needRemove = false): void {
    this.#replyCallbacks.set(code, { callback, needRemove });
  }

  ClearAllCallBackFunctionByCMD(): void {
    this.#replyCallbacks.clear();
  }

  /**
   * Pings the host at regular intervals, which also tells the page when the host has lost the connection. Returns the
   * timer, or null if there is no session.
   */
  StartPingTimer(intervalMs: number, handlers: PingHandlers = {}): ReturnType<typeof setInterval> | null {
    this.#handlers = handlers;
    if (ovConst.SessionID) this.#timer = setInterval(() => this.#ping(), intervalMs);
    this.SetCallBackFunctionByCMD(CMD.Ping, (data) => {
      if (data === "" || data === "{}") return;
      const commands = ovService.StringToObj(data);
      if (!ovService.isObject(commands)) return;
      for (const command of Object.entries(commands)) this.#root.ProcessCMD(command);
    });
    return this.#timer;
  }

  StopPingTimer(reason?: unknown): void {
    if (this.#timer === null) return;
    console.warn(`PingTimer has been stopped. ${reason || " "}`);
    clearInterval(this.#timer);
    this.#timer = null;
    this.ClearAllCallBackFunctionByCMD();
    if (reason && this.#handlers.onError) this.#handlers.onError(reason);
    else this.#handlers.onStop?.();
  }

  #ping(): void {
    if (ovConst.SessionID) {
      this.#root.SendCMDToServer([CMD.Ping, ovConst.SessionID]);
    } else {
      console.error("ovConst.SessionID is not defined. StopPingTimer()");
      this.StopPingTimer();
    }
  }

  #dispatch(text: string): void {
    const end = text.indexOf("\r");
    const code = end < 0 ? CMD.Ping : text.slice(0, end);
    const data = text.slice(end + 1);
    if (code === CMD.SrvError) {
      this.StopPingTimer();
      this.#handlers.onError?.(data);
    }
    this.#replyCallbacks.get(code)?.callback(data);
    // The callback may have registered another one for the same code.
    if (this.#replyCallbacks.get(code)?.needRemove) this.#replyCallbacks.delete(code);
  }
}
