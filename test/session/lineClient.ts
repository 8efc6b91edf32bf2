import { once } from "node:events";
import { connect, type Socket } from "node:net";
import { gunzipSync } from "node:zlib";
import { type ClientCommandCode, CMD, type ServerCommandCode } from "../../core/client/modules/cmd/cmd.ts";
import type { DemoServer } from "../../demo/control.ts";
import { Mailbox } from "./mailbox.ts";

/** The fields of the server's payloads that tests read. */
export interface Received {
  UIN: number;
  UID: number;
  UINS: string;
  ID: number;
  Idx: number;
  IDMsgLast: number;
  IDMsgRead: number;
  Msg: string;
  MsgType: number;
  Mod: number;
  Reactions: object;
  Data: Received[];
  ConfName: string;
  ErrNum: number;
  Token: string;
  Present: boolean;
  sid: string;
}

/** A minimal client for the server's protocol, without the host. */
export class LineClient {
  readonly socket: Socket;
  private readonly mailbox = new Mailbox();
  private text = "";
  private count = 0;

  private constructor(port: number) {
    this.socket = connect(port, "127.0.0.1");
    this.socket.setEncoding("utf8").on("data", (chunk) => this.read(String(chunk)));
    this.socket.on("error", () => {});
    this.socket.write('ov2026.6.1\r\n{"Secured":""}');
  }

  /** Connects to the server without logging in. */
  static async greet(server: DemoServer): Promise<LineClient> {
    const client = new LineClient(server.port);
    await client.next(CMD.sc_hello);
    client.send(CMD.cs_hello, { ProtocolVer: "2.82", Client: "linux", Packed: true });
    await client.next(CMD.sc_accept_connection);
    return client;
  }

  /** Logs in and waits until the server has sent the initial data. The default password is the login. */
  static async login(server: DemoServer, login: string, password = login): Promise<LineClient> {
    const client = await LineClient.greet(server);
    client.send(CMD.cs_login, { UIN: -1, Nick: login, Pass: password, Style: "0" });
    await client.next(CMD.sc_login);
    client.send(CMD.cs_login_done);
    await client.next(CMD.sc_login_finish);
    return client;
  }

  send(code: ClientCommandCode, payload: object = {}): void {
    this.count += 1;
    this.socket.write(`\u0017\u0006${code}00${JSON.stringify({ i: this.count, ...payload })}\r\n`);
  }

  /** Resolves with the next command of this code, even if it has already arrived. */
  next(code: ServerCommandCode): Promise<Received> {
    return this.mailbox.next(code);
  }

  ask(code: ClientCommandCode, payload: object, answer: ServerCommandCode): Promise<Received> {
    this.send(code, payload);
    return this.next(answer);
  }

  async close(): Promise<void> {
    this.socket.destroy();
    if (!this.socket.closed) await once(this.socket, "close");
  }

  private read(chunk: string): void {
    const lines = (this.text + chunk).split("\r\n");
    this.text = lines.pop() ?? "";
    for (const line of lines) {
      const body =
        line.slice(6, 8) === "80" ? gunzipSync(Buffer.from(line.slice(8), "base64")).toString() : line.slice(8);
      this.mailbox.put(line.slice(2, 6), JSON.parse(body || "{}"));
    }
  }
}
