import { connect, type Socket } from "node:net";
import os from "node:os";
import { setImmediate as turn, setTimeout as wait } from "node:timers/promises";
import type { PeerCertificate } from "node:tls";
import { CMD, commandCode } from "../../client/modules/cmd/cmd.ts";
import { isSecretCMD, withoutCredential } from "../../client/modules/cmd/secretCommands.ts";
import { redactSecrets } from "../crypto.ts";
import { hasLocalAddressChanged } from "../net.ts";
import { error, important, log, logLevel, messageOf, reason, warn } from "../quorlConsole.ts";
import { OVServer } from "../records.ts";
import { isObject, StringToObj, versionToInt } from "../text.ts";
import { serverErrorText } from "../textTables.ts";
import { decompress, decompressTruncated } from "./decompress.ts";
import type { ServerHandshake } from "./handshake.ts";
import { Heartbeat } from "./heartbeat.ts";
import type { LoginContext } from "./loginContext.ts";
import { ProbeError, testServerConnect } from "./probe.ts";
import { secureSocket } from "./secureSocket.ts";
import { ServToClientCMD } from "./serverCMD.ts";
import { dropTokenOfOtherServer, type TokenRequest } from "./tokenChain.ts";
import { cancelForConnection } from "./tokenStore.ts";
import {
  codeOf,
  commandLine,
  convertToEntities,
  LineSplitter,
  maxLineLength,
  numberLine,
  splitLine,
} from "./wireLine.ts";

/** The page pings every ten seconds, so a connection without traffic for this long is dead. */
const idleTimeoutMs = 200_000;
/**
 * Returns the milliseconds since the computer was started. This clock goes on during sleep, and setting the time
 * doesn't change it.
 */
const now = () => os.uptime() * 1000;

/** A local address that returns within this time, for example after a loose plug, wasn't lost. */
const addressGracePeriodMs = 3000;

/** How long a call or a conference waits for an answer of the server before the connection counts as dead. */
const probeTimeoutMs = 5000;

const readBufferBytes = 65_536;

let currentConnect: ClientConnect | null = null;
let sendToPage: (command: Record<string, unknown>) => void = () => {};

/**
 * Sets the function that sends the server's commands to the page, each as a record with the command code as its only
 * key.
 */
export function directSendWindowClient(send: typeof sendToPage): void {
  sendToPage = send;
}

/** Starts a session and drops the previous one, whose messages may be for another user. */
export function MakeClientConnection(context: LoginContext): ClientConnect {
  const earlier = currentConnect;
  currentConnect = new ClientConnect(context);
  earlier?.CloseConnection(true);
  void currentConnect.open();
  return currentConnect;
}

/** Returns the connection to which requests are sent. */
export const GetConnection = (): ClientConnect | null => currentConnect;

/** Closes the current connection. With `drop`, what the server still sends is discarded. */
export function KILL_ALL_CONNECTION(drop = false): void {
  if (!currentConnect) return;
  currentConnect.CloseConnection(drop);
  important("All connections was dropped!");
}

/** A session with a chat server. It logs in, sends command lines and passes the server's commands on to the page. */
export class ClientConnect {
  readonly UserInfo: LoginContext;
  ServerInfo: ServerHandshake = {};
  /** Character n is "1" if the user has right n. */
  RightSet: string | null = null;
  isClosed = false;
  /** Called when the connection closes, sometimes more than once. */
  onDisconnect: (() => void) | null = null;
  protocolVersion = OVServer.ProtocolVersion;
  useAltAddr = false;
  readonly tokenRequests: TokenRequest[] = [];
  readonly heartbeat = new Heartbeat(now());

  /** Whether nothing more of this session may reach the page. */
  private isDropped = false;
  private socket: Socket | undefined;
  /** The TCP socket. With TLS, `socket` is the secured one on top of it. */
  private tcpSocket: Socket | undefined;
  /** Whether commands can be sent. With TLS, that is only after its handshake. */
  private isOpen = false;
  private readonly lines = new LineSplitter();
  private readonly probeAborter = new AbortController();
  /** The number of lines sent so far. */
  private lineCount = 0;
  private lastTraffic = now();
  /** Resolves when all very long commands so far have been processed, one after the other. */
  private longCommands = Promise.resolve();

  constructor(context: LoginContext) {
    log(() => `User try auth and send:\n${redactSecrets(context)}`, logLevel.L_Extended);
    this.UserInfo = context;
  }

  /** Tries the server's address, then the alternate one, and connects to the one that answers. */
  async open(): Promise<void> {
    const { host, port, altHost, altPort } = this.UserInfo;
    try {
      await this.tryAddress(host, port);
    } catch (first) {
      if (this.isClosed) return;
      if (!altHost || !altPort) return this.reportRefusal(first);
      error(`Error test connection1: ${failureText(first)}`);
      error("Try alternative connection");
      this.useAltAddr = true;
      // If the first server has given a reason for its refusal, that says more than a failure of the second address.
      await this.tryAddress(altHost, altPort).catch((second) => this.reportRefusal(refusalOf(first) ? first : second));
    }
  }

  private async tryAddress(host: string, port: number | string): Promise<void> {
    log(`Test connect, host: ${host}:${port}`);
    const answer = await testServerConnect(host, port, this.probeAborter.signal);
    const server = StringToObj(answer.slice("ovtest".length));
    if (!server) throw new ProbeError("the server's answer can't be read");
    if (this.isClosed) return;
    OVServer.ipNode = host;
    OVServer.hosts = [this.UserInfo.host, this.UserInfo.altHost];
    if (server.ProtocolVer) this.protocolVersion = String(server.ProtocolVer);
    log(`Server version: ${server.ServerVer}`);
    if (versionToInt(server.ServerVer) < versionToInt(OVServer.MinimumVersion)) {
      this.pushError(CMD.Errors.WrongServerVersion, [OVServer.MinimumVersion, server.ServerVer]);
    } else {
      this.connect(host, Number(port), String(server.ServerVer));
    }
  }

  /** Called if no address works. Reports the server's own reason if it has refused the client. */
  private reportRefusal(failure: unknown): void {
    if (this.isClosed) return;
    const refusal = refusalOf(failure);
    if (refusal) {
      const { code, payload } = splitLine(refusal);
      if (currentConnect === this) this.push(code, payload);
      this.CloseConnection(true);
    } else {
      error(`Error test connection2: ${failureText(failure)}`);
      this.closeOnError(`${failureText(failure)} & ${this.UserInfo.host}:${this.UserInfo.port}`);
    }
  }

  private connect(host: string, port: number, serverVersion: string): void {
    const { Secured } = this.UserInfo;
    // A single buffer for everything that is read: allocating one for each chunk would cost more than the reading.
    const onread = {
      buffer: Buffer.alloc(readBufferBytes),
      callback: (size: number, buffer: Uint8Array) => {
        this.read(socket, buffer.subarray(0, size));
        return true;
      },
    };
    const socket = connect(Secured ? { host, port } : { host, port, onread });
    this.tcpSocket = socket;
    this.attach(socket);
    socket.once("connect", () => {
      if (this.isClosed) return;
      log(`Connected to Orvane Server. Sending signature.${Secured ? " Secured" : "Normal"}`);
      socket.write(`ov${serverVersion}\r\n${Secured ? '{"Secured":"TLSv1.2"}\r\n' : '{"Secured":""}'}`);
      if (Secured) this.startTls(socket, host);
      else this.isOpen = true;
    });
  }

  /** Starts TLS on the same connection, after the opening lines. */
  private startTls(socket: Socket, host: string): void {
    // From here on, the secured socket handles timeouts and the end of the connection.
    socket.setTimeout(0).removeAllListeners("close");
    const secured = secureSocket(socket, host);
    this.attach(secured);
    secured.once("secureConnect", () => {
      log(`SSL connections! ${secured.getProtocol()}`);
      this.isOpen = true;
    });
    secured.on("data", (chunk) => this.read(secured, chunk));
  }

  /** Uses this socket for the connection. Called before it is connected, so that no failure is missed. */
  private attach(socket: Socket): void {
    this.socket = socket;
    socket.setNoDelay(true);
    socket.setTimeout(idleTimeoutMs, () => this.resetConnection());
    socket.on("error", (failure) => this.fail(failureText(failure)));
    socket.on("end", () => important('"End" connections to Orvane server'));
    socket.on("close", () => {
      important(`Client disconnected. Close sID: ${this.UserInfo.sessionID}`);
      this.CloseConnection();
    });
  }

  /**
   * Called when the server doesn't respond. Resets the TCP connection, so that unsent data can't be delivered if the
   * network recovers: unsent messages are returned to the user.
   */
  private resetConnection(): void {
    this.tcpSocket?.resetAndDestroy();
    this.fail("setHandlers: connection timeout");
  }

  private fail(text: string): void {
    this.closeOnError(text);
    important(`Socket error: ${text}`);
  }

  private read(socket: Socket, chunk: Uint8Array): void {
    this.lastTraffic = now();
    this.heartbeat.trafficReceived(this.lastTraffic);
    for (const line of this.lines.push(chunk)) {
      // A line can close the connection. The lines after it are discarded.
      if (socket.destroyed) return;
      this.ProcessingReceivedData(line);
    }
    if (this.lines.pendingLength > maxLineLength) socket.destroy(new Error("the server sends a line without an end"));
  }

  /** Processes one line. Neither invalid data nor a failing handler may stop the lines after it. */
  private ProcessingReceivedData(line: string): void {
    if (!line) {
      warn("Processing Received DATA is empty");
      return;
    }
    const { code, packed, payload } = splitLine(line);
    let text: string | undefined = payload;
    try {
      if (packed) text = decompress(payload);
    } catch (failure) {
      error(`ProcessingReceivedData, unzip data: ${messageOf(failure)}`);
      this.CloseConnection(true);
      return;
    }
    if (text === undefined) this.longCommands = this.longCommands.then(() => this.processLongCommand(code, payload));
    else this.processCommand(code, text);
  }

  private async processLongCommand(code: string, payload: string): Promise<void> {
    if (this.isDropped) return;
    warn(`The command ${code} of the server is very long: its texts are cut short`);
    try {
      this.processCommand(code, await decompressTruncated(payload));
    } catch (failure) {
      error(`The command ${code} of the server is left out: ${messageOf(failure)}`);
    }
  }

  private processCommand(sent: string, text: string): void {
    try {
      log(() => `Received from server: ${sent} ${withoutSecrets(sent, text)}`, logLevel.L_Full);
      const code = commandCode(sent);
      if (!code) {
        error(`Server send unknown command: ${sent}`);
        return;
      }
      dropTokenOfOtherServer(this.UserInfo, code);
      const data = parse(code, text);
      const handler = ServToClientCMD[code];
      if (handler && (data === "" || isObject(data))) handler(this, data || {});
      else this.ServerToClientMultiCMD(code, data);
    } catch (failure) {
      error(`The command ${sent} of the server failed: ${reason(failure)}`);
    }
  }

  /** Sends a command line. Discards it if the connection isn't open. */
  SendDataToServer(line: string | undefined): void {
    if (!this.isOpen || !this.socket?.writable) return;
    if (!line) {
      error("SendDataToServer. Nothing send to server, _data is empty");
      return;
    }
    // The socket's own timeout stands still while the computer sleeps. If the server has become unreachable meanwhile,
    // the system would need about 15 minutes to notice.
    if (now() - this.lastTraffic > idleTimeoutMs) {
      this.resetConnection();
      return;
    }
    this.lastTraffic = now();
    log(() => `Sending Data To Server: ${withoutSecrets(codeOf(line), line.trimEnd())}`, logLevel.L_Full);
    this.lineCount++;
    const numbered = convertToEntities(numberLine(line, this.lineCount));
    // A secured socket stalls if it is written to from its own event handlers.
    process.nextTick(() => {
      if (this.socket?.writable) this.socket.write(numbered);
    });
  }

  /** Keeps the session alive, and detects a dead connection. */
  ping(): void {
    const kind = this.heartbeat.nextPing(now());
    if (kind !== "dead") this.SendDataToServer(commandLine(kind === "question" ? CMD.cs_ping2 : CMD.cs_ping));
    else if (this.socket) this.resetConnection();
  }

  /**
   * Returns whether the server answers, and closes the connection if it doesn't. The regular pings would need up to a
   * minute to notice.
   */
  async probe(): Promise<boolean> {
    const pong = this.heartbeat.requestPong(now());
    if (!pong) return true;
    this.SendDataToServer(commandLine(CMD.cs_ping2));
    // On a busy computer, the answer may have arrived without having been read yet.
    const timeout = wait(probeTimeoutMs, undefined, { ref: false }).then(() => turn(false));
    const hasAnswered = await Promise.race([pong.then(() => true), timeout]);
    if (!hasAnswered && !this.isClosed) this.resetConnection();
    return hasAnswered;
  }

  /** Closes the connection if this computer has changed to another network. That can also happen during the login. */
  async checkLocalAddress(): Promise<void> {
    const socket = this.tcpSocket;
    if (!socket || this.isClosed || !(await hasLocalAddressChanged(socket))) return;
    await wait(addressGracePeriodMs);
    if (!this.isClosed && (await hasLocalAddressChanged(socket))) this.resetConnection();
  }

  /** Forwards a command of the server to the page unchanged. */
  ServerToClientMultiCMD(code: string, data: unknown): void {
    log(`Received cmd: ${code}`, logLevel.L_Extended);
    this.push(code, data);
  }

  push(code: string, data: unknown): void {
    if (!this.isDropped) sendToPage({ [code]: data });
  }

  /** Reports an error of the host itself to the page, unless another session has been started since. */
  pushError(number: number, params: unknown[] = []): void {
    if (currentConnect === this) this.push(CMD.sc_error, JSON.stringify({ ErrNum: number, Params: params }));
  }

  private closeOnError(text: string): void {
    this.pushError(CMD.Errors.NetworkError, [text]);
    this.CloseConnection();
  }

  /** Ends the session. What the server still sends is processed, unless `drop` is set. */
  CloseConnection(drop = false): void {
    if (currentConnect === this) currentConnect = null;
    this.isClosed = true;
    this.probeAborter.abort();
    cancelForConnection(this);
    this.onDisconnect?.();
    this.isDropped ||= drop;
    if (!this.socket) return;
    if (drop) this.socket.destroy();
    else this.socket.end();
    this.socket = undefined;
    important(`Close socket with SessionID: ${this.UserInfo.sessionID}`);
  }

  checkRights(right: number): boolean {
    return this.RightSet?.[right] === "1";
  }
}

/** Returns the text of a command for the log, without secrets. */
const withoutSecrets = (code: string, text: string): string =>
  isSecretCMD(code) ? `CMD ${code}, length ${text.length} (hidden)` : withoutCredential(text);

/** Parses a payload. Returns the text itself if it isn't JSON. */
function parse(code: string, text: string): unknown {
  if (!text) return text;
  try {
    return JSON.parse(text);
  } catch {
    // The parser's message isn't logged, because it quotes the text, which may be a secret.
    error(`StringToObj: the payload of ${code} is not JSON`);
    return text;
  }
}

/** Returns the command line with which the server has refused the client. */
const refusalOf = (failure: unknown): string | undefined =>
  failure instanceof ProbeError ? failure.refusal?.trimEnd() : undefined;

function failureText(failure: unknown): string {
  const refusal = refusalOf(failure);
  const record = refusal && StringToObj(splitLine(refusal).payload);
  const text = record && serverErrorText(record.ErrNum, record.Params);
  if (text) return text;
  const { message, code, cert } = failure as NodeJS.ErrnoException & { cert?: PeerCertificate };
  // Servers found on the network are saved by IP address. The certificate lists the names that would work instead.
  if (message.endsWith("the cert's list: ") && cert?.subjectaltname) return message + cert.subjectaltname;
  // Removes the advice for developers that Node.js adds to certificate errors, and the source positions that OpenSSL
  // adds.
  const words = message.replace(/; if the root CA .*/, "").replace(/^\w+:error:(?:[^:]*:){3}([^:]+):.*/s, "$1");
  return words || code || "unknown connection error";
}
