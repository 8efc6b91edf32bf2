/**
 * The program of each plugin process: it loads the plugin's background module and stands between it and the host.
 * Arguments: the plugin's id, and the path of the module.
 */
import { createRequire } from "node:module";
import {
  answerTime,
  floodLimit,
  ovPluginMsg,
  type PluginEnvelope,
  patientCalls,
} from "../../client/modules/cmd/pluginMsg.ts";
import { PluginRequests } from "../../client/modules/cmd/pluginRequests.ts";
import { createHostApi, type HostApi } from "./hostApi.ts";

/** What the module's `start` is given. */
export interface PluginContext {
  pluginId: string;
  host: HostApi;
  /** Tells the plugin's screens something. */
  send(type: string, payload: unknown): void;
  /** `{ busy: true }` keeps the process from being stopped as idle; anything else lets it go again. */
  lifecycle(state: unknown): void;
}

/** What `start` may give back. */
interface PluginProgram {
  onMessage?(envelope: PluginEnvelope): void;
  shutdown?(): unknown;
  collectDiagnostics?(): unknown;
}

const { ack, diagnostics, health, lifecycle, shutdown } = ovPluginMsg.std;

const [pluginId = "", modulePath = ""] = process.argv.slice(2);
const requests = new PluginRequests();
let count = 0;
let posted = 0;
let program: PluginProgram = {};

process.parentPort.on("message", ({ data }) => void take(data));
const module = createRequire(modulePath)(modulePath) as { start(context: PluginContext): PluginProgram | undefined };
program = module.start(createContext()) ?? {};

function createContext(): PluginContext {
  const host = createHostApi({
    request: (type, payload) => {
      const reqId = `${pluginId}:${++count}`;
      const send = (): void => post({ dst: "host", type, payload, reqId });
      const patience = patientCalls.includes(type) ? undefined : answerTime;
      return requests.ask(reqId, send, `Host API timeout: ${type}`, patience);
    },
    newDownloadId: () => `${pluginId}:dl:${++count}`,
    report: (details) => post({ dst: "ui", type: health, payload: { state: "error", details } }),
  });
  return {
    pluginId,
    host,
    send: (type, payload) => post({ dst: "ui", type, payload }),
    lifecycle: (state) => post({ dst: "host", type: lifecycle, payload: state }),
  };
}

/** In an endless loop nothing leaves the process: the messages would pile up until the computer's memory is full. */
function post(message: PluginEnvelope): void {
  if (posted === 0) {
    setImmediate(() => {
      posted = 0;
    });
  }
  posted++;
  if (posted > floodLimit) throw new Error(`sent more than ${floodLimit} messages at once`);
  process.parentPort.postMessage({ pluginId, src: "bg", ...message });
}

async function take(envelope: PluginEnvelope | undefined): Promise<void> {
  if (typeof envelope?.type !== "string") return;
  if (envelope.type === ack && requests.settle(envelope)) return;
  // The host's question names no plugin, nor does the answer: what a plugin itself says can have these names, too.
  if (envelope.type === "ping" && !envelope.pluginId) process.parentPort.postMessage({ type: "pong" });
  else if (envelope.type === shutdown) await end();
  else if (envelope.type === diagnostics) await answerDiagnostics(envelope.reqId);
  else program.onMessage?.(envelope);
}

async function end(): Promise<void> {
  try {
    await program.shutdown?.();
  } finally {
    process.exit(0);
  }
}

async function answerDiagnostics(reqId: string | undefined): Promise<void> {
  const answer = { dst: "host", type: ack, ...(reqId !== undefined && { reqId }) } as const;
  try {
    post({ ...answer, payload: program.collectDiagnostics ? await program.collectDiagnostics() : { report: null } });
  } catch (failure) {
    post({ ...answer, payload: null, error: failure instanceof Error ? failure.message : String(failure) });
  }
}
