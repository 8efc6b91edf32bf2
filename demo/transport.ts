import type { Socket } from "node:net";
import { createSecureContext, type SecureContextOptions, TLSSocket } from "node:tls";
import { CMD } from "../core/client/modules/cmd/cmd.ts";
import type { Refusal } from "./hub.ts";
import { commandLine } from "./wire.ts";

const PROTOCOL_VERSION = "2.82";

export interface Greeting {
  version: string;
  tls?: SecureContextOptions;
  /** If set, every connection is refused. */
  refusal?: Refusal;
}

/** Timeout in milliseconds for the first bytes of a connection. */
const GREETING_TIMEOUT_MS = 15_000;
const MAX_GREETING_BYTES = 512;

/**
 * Reads the first bytes of a connection. A probe is answered and closed. A session is passed on once it can carry
 * commands.
 */
export function greet(socket: Socket, greeting: () => Greeting, onSession: (socket: Socket) => void): void {
  let head = Buffer.alloc(0);
  const close = () => socket.destroy();
  socket.setTimeout(GREETING_TIMEOUT_MS, close);
  socket.on("data", read);

  function read(chunk: Buffer): void {
    head = Buffer.concat([head, chunk]);
    const opening = parseOpening(head.toString("latin1"));
    if (opening === "unfinished" && head.length < MAX_GREETING_BYTES) return;
    socket.off("data", read);
    if (opening === "probe") {
      answerProbe(socket, greeting());
    } else if (typeof opening === "string" || (opening.secured && !greeting().tls)) {
      close();
    } else {
      socket.off("timeout", close);
      socket.setTimeout(0);
      socket.pause();
      if (head.length > opening.length) socket.unshift(head.subarray(opening.length));
      if (opening.secured) secure(socket, greeting().tls, onSession);
      else onSession(socket);
    }
  }
}

/** The beginning of a session: its length, and whether it requests TLS. */
type Opening = { length: number; secured: boolean };

/**
 * "ovtest" is a probe. "ov" with the version from the answer to a probe opens a session. The record after it only ends
 * with a line break if it requests TLS, and the TLS handshake may follow in the same chunk.
 */
function parseOpening(text: string): "probe" | "unfinished" | "nonsense" | Opening {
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
