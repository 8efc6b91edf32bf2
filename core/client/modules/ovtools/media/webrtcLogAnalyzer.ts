/**
 * Finds the private calls in the host's log of one day, and reports how each was connected and what went wrong. It
 * reads the lines that the code of the calls logs. The terminal prints `render(analyzeText(log))`.
 */

import { text } from "../../../source/ui/texts.ts";
import { CMD } from "../../cmd/cmd.ts";

type PathClass = "P2P_HOST" | "P2P_SRFLX" | "RELAY" | "NO_CONNECTION" | "UNKNOWN";

interface Time {
  /** Milliseconds since midnight. */
  t?: number | undefined;
  iso?: string | undefined;
}
interface Candidate {
  type: string;
  proto: string;
  addr: string;
  port: number;
}
interface Happening extends Time {
  kind: string;
  value: string;
}
interface IceError {
  code: number;
  msg: string;
  hostCandidate?: string;
  url?: string;
}
interface SelectedPair {
  local: string;
  localType?: string | undefined;
  localProto?: string | undefined;
  remote: string;
  remoteType?: string | undefined;
  remoteProto?: string | undefined;
  state: string;
  /** In seconds. */
  rtt: number;
}
interface CallConfig {
  iceTransportPolicy?: string;
  iceServers?: { urls?: string | string[]; url?: string | string[] }[];
}

/** One attempt to connect. A call that has reconnected has several. */
export interface CallSession {
  index: number;
  mid?: string;
  start: Time;
  end: Time;
  durationMs?: number;
  config?: CallConfig;
  outgoing: Candidate[];
  incoming: Candidate[];
  states: Happening[];
  errors: IceError[];
  selectedPair?: SelectedPair;
  pathClass: PathClass;
  endReason: "hang_up" | "error" | "unterminated";
}

const iceErrors: Record<number, string> = {
  300: "STUN: failed to resolve hostname",
  400: "STUN: bad request",
  401: "STUN: unauthorized (TURN credentials invalid?)",
  403: "STUN: forbidden",
  408: "STUN: request timeout",
  420: "STUN: unknown attribute",
  437: "TURN: allocation mismatch",
  438: "TURN: stale nonce",
  441: "TURN: wrong credentials",
  442: "TURN: unsupported transport protocol",
  486: "TURN: allocation quota reached",
  508: "TURN: insufficient capacity",
  600: "Generic STUN/TURN error",
  702: "Network unreachable for STUN/TURN server",
};
const describeError = (code: number) =>
  code === 701 ? text("callLog.unreachable") : (iceErrors[code] ?? "Unknown ICE error");

const stateNames = new Map(
  Object.entries(CMD.callStates)
    .filter(([name, value]) => /^(free|outgoing|incoming)/.test(name) && value !== 12)
    .map(([name, value]) => [String(value), name]),
);

const time = "(\\d\\d):(\\d\\d):(\\d\\d)";
const tags = "(?:\\s*\\[[^\\]]*\\]:)*\\s*";
/** The formats of log lines. The last group is the message itself. */
const lineForms: readonly [form: RegExp, read: (...parts: string[]) => { date?: string; clock: string[] }][] = [
  [
    new RegExp(`^\\s*\\[(\\d{4})\\.(\\d\\d)\\.(\\d\\d)\\s+${time}\\]${tags}(.*)$`),
    (year, month, day, ...clock) => ({ date: `${year}-${month}-${day} `, clock }),
  ],
  [
    new RegExp(`^\\s*\\[(?:log|info|warn|error)\\s+(\\d\\d):(\\d\\d):(\\d{4})\\s+${time}\\]:?${tags}(.*)$`, "i"),
    (day, month, year, ...clock) => ({ date: `${year}-${month}-${day} `, clock }),
  ],
  [new RegExp(`^\\s*${time}(?:\\.(\\d{1,3}))?\\s+\\w+\\s+(.*)$`), (...clock) => ({ clock })],
  [new RegExp(`^\\s*${time}(?:\\.(\\d{1,3}))?\\s+(.*)$`), (...clock) => ({ clock })],
];

export function parseLine(line: string): Time & { payload: string } {
  for (const [form, read] of lineForms) {
    const found = form.exec(line);
    if (!found) continue;
    const { date, clock } = read(...found.slice(1, -1));
    const [hours = "", minutes = "", seconds = "", digits] = clock;
    const t = ((Number(hours) * 60 + Number(minutes)) * 60 + Number(seconds)) * 1000 + Number(digits ?? 0);
    const iso = `${date ?? ""}${hours}:${minutes}:${seconds}${date ? "" : `.${digits ?? "000"}`}`;
    return { t, iso, payload: found.at(-1) ?? "" };
  }
  return { payload: line };
}

const candidate = String.raw`ICE \[([^/\]]*)\/([^\]]*)\] (.+):(\d+)\s+(?:—|--|-)`;
/** The browser's IDs may contain slashes. */
const pairSide = (name: string) => String.raw`${name}=(\S+?)(?:\/([^\s/]+)\/([^\s/]+))?`;
const pairForm = new RegExp(
  String.raw`^SELECTED PAIR:\s*${pairSide("local")}\s+${pairSide("remote")}\s+state=(\S+)\s+rtt=([\d.]+)`,
);

/** The first format that matches a message handles it. */
const readers: readonly [form: RegExp, read: (session: CallSession, at: Time, ...parts: string[]) => void][] = [
  [new RegExp(`^OUTGOING ${candidate}`), ({ outgoing }, _at, ...parts) => void outgoing.push(candidateOf(parts))],
  [new RegExp(`^INCOMING ${candidate}`), ({ incoming }, _at, ...parts) => void incoming.push(candidateOf(parts))],
  [
    pairForm,
    (session, _at, local = "", localType, localProto, remote = "", remoteType, remoteProto, state = "", rtt) => {
      const types = { localType, localProto, remoteType, remoteProto };
      session.selectedPair = { local, remote, ...types, state, rtt: Number(rtt) };
    },
  ],
  happening("ice", /^(?:ICE ConnectionState|ICE connection state change): (.*)$/),
  happening("signaling", /^Signaling state: (.*)$/),
  happening("gathering", /^ICE gathering state: (.*)$/),
  happening("peer", /^Peer connection state: (.*)$/),
  happening("event", /^(RECEIVE ANSWER|RECEIVE CANDIDATE)\s*$/),
  happening("callState", /^State changed to: (\d+)/),
  happening("callStateClear", /^Clear State: (\d+)/),
  [/^Exit from MID: (\w+)/, (session, _at, mid) => Object.assign(session, { mid })],
];

function happening(kind: string, form: RegExp): (typeof readers)[number] {
  return [form, ({ states }, { t, iso }, value = "") => void states.push({ t, iso, kind, value: value.trim() })];
}

function candidateOf([type = "", proto = "", addr = "", port]: string[]): Candidate {
  return { type, proto, addr, port: Number(port) };
}

export function analyzeText(text: string): CallSession[] {
  const sessions: CallSession[] = [];
  let open: CallSession | undefined;
  /** The error that the next lines belong to: each takes three lines. */
  let error: IceError | undefined;

  const close = () => {
    if (open) sessions.push(finished(open));
    open = undefined;
  };
  for (const line of text.split(/\r\n|\r|\n/)) {
    const { payload, ...at } = parseLine(line);
    const [, config] = /^Start call config: (\{.*)$/.exec(payload) ?? [];
    if (config) {
      close();
      open = newSession(sessions.length, at, config);
      error = undefined;
    }
    if (config || !open) continue;
    const [, about, value = ""] = (error && /^(hostCandidate:|url) (.*)$/.exec(payload)) ?? [];
    if (error && about) {
      error[about === "url" ? "url" : "hostCandidate"] = value;
      if (about === "url") error = undefined;
      continue;
    }
    const [, code, msg = ""] = /^OnIceCandidateError \(code:(\d+)\) ?(.*)$/.exec(payload) ?? [];
    error = code ? { code: Number(code), msg } : undefined;
    if (error) open.errors.push(error);
    else if (/^Hang Up Call\s*$/.test(payload)) {
      open.states.push({ ...at, kind: "event", value: "Hang Up Call" });
      Object.assign(open, { end: at, endReason: "hang_up" });
      close();
    } else {
      for (const [form, read] of readers) {
        const found = form.exec(payload);
        if (!found) continue;
        read(open, at, ...found.slice(1));
        break;
      }
    }
  }
  close();
  return sessions;
}

function newSession(index: number, start: Time, config: string): CallSession {
  const lists = { outgoing: [], incoming: [], states: [], errors: [] };
  const session: CallSession = { index, start, end: {}, ...lists, pathClass: "UNKNOWN", endReason: "unterminated" };
  try {
    session.config = JSON.parse(config);
  } catch {
    // A truncated line still shows that there was a call.
  }
  return session;
}

function finished(session: CallSession): CallSession {
  const { start, end, states, endReason } = session;
  if (start.t !== undefined && end.t !== undefined) session.durationMs = end.t - start.t;
  session.pathClass = classifyPath(session);
  const hasFailed = states.some(({ kind, value }) => kind === "ice" && /failed|closed|disconnected/i.test(value));
  if (endReason === "unterminated" && hasFailed) session.endReason = "error";
  return session;
}

function classifyPath({ selectedPair, outgoing, incoming }: CallSession): PathClass {
  if (!selectedPair) return "NO_CONNECTION";
  const { localType, remoteType } = selectedPair;
  if (localType && remoteType) {
    const types = [localType, remoteType];
    if (types.includes("relay")) return "RELAY";
    if (types.includes("srflx")) return "P2P_SRFLX";
    return types.every((type) => type === "host") ? "P2P_HOST" : "UNKNOWN";
  }
  const [sent, received] = [outgoing, incoming].map((list) => new Set(list.map(({ type }) => type)));
  if (received?.size === 1 && received.has("relay")) return "RELAY";
  return sent?.has("host") && received?.has("host") ? "P2P_HOST" : "UNKNOWN";
}

export function render(sessions: readonly CallSession[]): string[] {
  const calls = sessions.flatMap((session, i) => [`=== Call #${i + 1} ===`, ...renderSession(session), ""]);
  return [...calls, ...renderSummary(sessions)];
}

const pathNotes: Record<PathClass, string> = {
  P2P_HOST: " (direct LAN P2P)",
  P2P_SRFLX: " (P2P via STUN-discovered public address)",
  RELAY: " (TURN-only — direct P2P failed)",
  NO_CONNECTION: " (never connected)",
  UNKNOWN: "",
};

export function renderSession(session: CallSession): string[] {
  const { mid, start, end, durationMs, config, selectedPair: pair, pathClass, errors, states, endReason } = session;
  const duration = durationMs === undefined ? "(unterminated)" : `${(durationMs / 1000).toFixed(1)}s`;
  const servers = (config?.iceServers ?? []).flatMap(({ urls, url }) => urls ?? url ?? []);
  const kinds = pair?.localType
    ? ` [${pair.localType}/${pair.localProto} ↔ ${pair.remoteType}/${pair.remoteProto}]`
    : "";
  return [
    `MID: ${mid ?? "(unknown)"}`,
    `Duration: ${duration} (${start.iso ?? "?"} → ${end.iso ?? "?"})`,
    `Config: ${config ? `policy=${config.iceTransportPolicy ?? "all"}, servers=[${servers.join(", ")}]` : "(missing)"}`,
    ...["Local candidates:", ...candidateTable(session.outgoing)],
    ...["Remote candidates:", ...candidateTable(session.incoming)],
    pair
      ? `Selected pair: local=${pair.local} remote=${pair.remote}${kinds} state=${pair.state} rtt=${Math.round(pair.rtt * 1000)}ms`
      : "Selected pair: (none)",
    `Path: ${pathClass}${pathNotes[pathClass]}`,
    ...errorLines(errors),
    "Timeline:",
    ...table(
      ["TIME", "KIND", "VALUE"],
      states.map(({ t, kind, value }) => [
        t === undefined || start.t === undefined ? "?" : `+${((t - start.t) / 1000).toFixed(3)}s`,
        kind,
        kind === "callState" ? `${value} (${stateNames.get(value) ?? "?"})` : value,
      ]),
    ),
    `End: ${endReason}`,
  ];
}

function candidateTable(candidates: readonly Candidate[]): string[] {
  if (!candidates.length) return ["  (none)"];
  const rows = [...grouped(candidates, ({ type, proto, addr, port }) => [type, proto, port ? `${addr}:${port}` : addr])]
    .map(([key, { length }]) => [...key.split("\t"), String(length)])
    .toSorted((a, b) => (a.join() < b.join() ? -1 : 1));
  return table(["TYPE", "PROTO", "ADDRESS", "COUNT"], rows);
}

function errorLines(errors: readonly IceError[]): string[] {
  if (!errors.length) return ["Errors: none"];
  const groups = [...grouped(errors, ({ code, msg }) => [code, msg]).values()];
  return [
    `Errors (${errors.length}):`,
    ...table(
      ["COUNT", "CODE", "DESCRIPTION"],
      groups.map((group) => [String(group.length), String(group[0]?.code), describeError(group[0]?.code ?? 0)]),
    ),
    ...groups.flatMap((group) =>
      group
        .filter(({ hostCandidate, url }) => hostCandidate || url)
        .slice(0, 2)
        .map(({ code, hostCandidate, url }) => `    code ${code}: host=${hostCandidate || "?"}  url=${url || "?"}`),
    ),
  ];
}

export function renderSummary(sessions: readonly CallSession[]): string[] {
  const total = sessions.length;
  if (!total) return ["=== Summary ===", "No call sessions found."];
  const errors = sessions.flatMap((session) => session.errors);
  const codes = [...grouped(errors, ({ code }) => [code])].toSorted(([a], [b]) => Number(a) - Number(b));
  const codeCounts = codes.map(([code, { length }]) => `code ${code}×${length}`).join(", ");
  const pairs = sessions.flatMap(({ selectedPair }) => selectedPair ?? []);
  const rtt = pairs.reduce((sum, pair) => sum + pair.rtt, 0) / pairs.length;
  const judgement = rtt > 0.3 ? " (high)" : rtt < 0.1 ? " (good)" : "";
  const unterminated = sessions.filter(({ endReason }) => endReason === "unterminated").length;
  const paths = [...grouped(sessions, ({ pathClass }) => [pathClass])].toSorted(([a], [b]) => (a < b ? -1 : 1));
  const count = (path: PathClass) => sessions.filter(({ pathClass }) => pathClass === path).length;

  const advice = [
    ...(count("RELAY") / total >= 0.8 ? [text("callLog.relayed")] : []),
    ...(errors.filter(({ code }) => code === 701).length >= 3 ? [text("callLog.manyUnreachable")] : []),
    ...(rtt > 0.3 ? [text("callLog.slow")] : []),
    ...(count("NO_CONNECTION") === total ? [text("callLog.neverConnected")] : []),
    ...(unterminated ? [text("callLog.unterminated", unterminated)] : []),
  ];
  return [
    `=== Summary (${total} call${total === 1 ? "" : "s"}) ===`,
    ...table(
      ["PATH", "COUNT", "PERCENT"],
      paths.map(([path, { length }]) => [path, String(length), `${Math.round((length / total) * 100)}%`]),
    ),
    "",
    ...table(
      ["METRIC", "VALUE"],
      [
        ["Total errors", errors.length ? `${errors.length} (${codeCounts})` : "0"],
        ...(pairs.length ? [["Avg RTT", `${Math.round(rtt * 1000)}ms${judgement}`]] : []),
        ...(unterminated ? [["Unterminated", String(unterminated)]] : []),
      ],
    ),
    ...(advice.length
      ? ["Recommendations:", ...advice.map((line) => `  - ${line}`)]
      : ["Recommendations: none — calls look healthy."]),
  ];
}

/** Groups items by their key, in the order of first appearance. */
function grouped<T>(items: readonly T[], keyOf: (item: T) => (string | number)[]): Map<string, T[]> {
  return Map.groupBy(items, (item) => keyOf(item).join("\t"));
}

function table(head: readonly string[], rows: readonly (readonly string[])[]): string[] {
  if (!rows.length) return [];
  const widths = head.map((title, i) => Math.max(title.length, ...rows.map((row) => row[i]?.length ?? 0)));
  const line = (cells: readonly string[]) =>
    `  ${cells.map((cell, i) => (i < cells.length - 1 ? cell.padEnd(widths[i] ?? 0) : cell)).join("  ")}`;
  return [line(head), line(widths.map((width) => "-".repeat(width))), ...rows.map(line)];
}
