import type { Socket } from "node:net";
import { createSecureContext, type SecureContextOptions, TLSSocket } from "node:tls";
import { CMD } from "../core/client/modules/cmd/cmd.ts";
import type { Refusal } from "./hub.ts";
import { commandLine } from "./wire.ts";

const PROTOCOL_VERSION = "2.82";

export interface Greeting {
  version: string;
  tls?: SecureContextOptions;
  /** Given, the server turns every client away at the door. */
  refusal?: Refusal;
}

/** No client needs this long to say what it wants. */
const GREETING_TIME = 15_000;
const LONGEST_GREETING = 512;

/**
 * Reads the first bytes of a connection. A probe gets its answer and the close; a session is handed on once it can
 * carry commands.
 */
export function greet(socket: Socket, greeting: () => Greeting, onSession: (socket: Socket) => void): void {
  let head = Buffer.alloc(0);
  const giveUp = () => socket.destroy();
  socket.setTimeout(GREETING_TIME, giveUp);
  socket.on("data", read);

  function read(chunk: Buffer): void {
    head = Buffer.concat([head, chunk]);
    const wish = parseWish(head.toString("latin1"));
    if (wish === "unfinished" && head.length < LONGEST_GREETING) return;
    socket.off("data", read);
    if (wish === "probe") {
      answerProbe(socket, greeting());
    } else if (typeof wish === "string" || (wish.secured && !greeting().tls)) {
      giveUp();
    } else {
      socket.off("timeout", giveUp);
      socket.setTimeout(0);
      socket.pause();
      if (head.length > wish.length) socket.unshift(head.subarray(wish.length));
      if (wish.secured) secure(socket, greeting().tls, onSession);
      else onSession(socket);
    }
  }
}

/** A session's opening: its length, and whether it asks for TLS. */
type Opening = { length: number; secured: boolean };

/**
 * "ovtest" is a probe. "ov" with the version that the probe told opens a session; the record behind it ends its line
 * only when it asks for TLS, and the handshake may follow in the same chunk.
 */
function parseWish(text: string): "probe" | "unfinished" | "nonsense" | Opening {
  const [first = "", ...more] = text.split("\r\n");
  if (!"ov".startsWith(first.slice(0, 2))) return "nonsense";
  if (!more.length) return "unfinished";
  if (first === "ovtest") return "probe";
  const record = more.join("\r\n").match(/^\{"Secured":"([^"]*)"\}(\r\n)?/);
  if (!record) return more[0]?.includes("}") ? "nonsense" : "unfinished";
  const secured = record[1] !== "";
  if (secured && !record[2]) return "unfinished";
  return { length: first.length + 2 + record[0].length, secured };
}

function answerProbe(socket: Socket, { version, refusal }: Greeting): void {
  if (refusal) socket.end(commandLine(CMD.sc_error, { ErrNum: refusal.number, Params: refusal.params }));
  else socket.end(`ovtest${JSON.stringify({ ProtocolVer: PROTOCOL_VERSION, ServerVer: version })}`);
}

function secure(socket: Socket, tls: SecureContextOptions | undefined, onSession: (socket: Socket) => void): void {
  const secured = new TLSSocket(socket, { isServer: true, secureContext: createSecureContext(tls) });
  secured.on("error", () => socket.destroy());
  secured.once("secure", () => onSession(secured));
}
