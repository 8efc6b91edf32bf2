/**
 * Runs in each plugin process: loads the plugin's background module and connects it to the host. Arguments: the
 * plugin's ID and the path of the module.
 */
import { createRequire } from "node:module";
import {
  callsWithoutTimeout,
  maxMessageBurst,
  ovPluginMsg,
  type PluginEnvelope,
  requestTimeoutMs,
} from "../../client/modules/cmd/pluginMsg.ts";
import { PluginRequests } from "../../client/modules/cmd/pluginRequests.ts";
import { createHostApi, type HostApi } from "./hostApi.ts";

/** Passed to the module's `start` function. */
export interface PluginContext {
  pluginId: string;
  host: HostApi;
  /** Sends a message to the plugin's panels. */
  send(type: string, payload: unknown): void;
  /** `{ busy: true }` prevents the process from being stopped while idle; any other value allows it again. */
  lifecycle(state: unknown): void;
}

/** Returned by the module's `start` function. */
interface PluginProgram {
  onMessage?(envelope: PluginEnvelope): void;
  shutdown?(): unknown;
  collectDiagnostics?(): unknown;
}

const { ack, diagnostics, health, lifecycle, shutdown } = ovPluginMsg.std;

const [pluginId = "", modulePath = ""] = process.argv.slice(2);
const requests = new PluginRequests();
let count = 0;
let burstSize = 0;
let program: PluginProgram = {};

process.parentPort.on("message", ({ data }) => void handleMessage(data));
const module = createRequire(modulePath)(modulePath) as { start(context: PluginContext): PluginProgram | undefined };
program = module.start(createContext()) ?? {};

function createContext(): PluginContext {
  const host = createHostApi({
    request: (type, payload) => {
      const reqId = `${pluginId}:${++count}`;
      const send = (): void => post({ dst: "host", type, payload, reqId });
      const timeoutMs = callsWithoutTimeout.includes(type) ? undefined : requestTimeoutMs;
      return requests.ask(reqId, send, `Host API timeout: ${type}`, timeoutMs);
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

/**
 * Messages leave the process only between tasks. In an endless loop they would pile up until the memory is full, so too
 * many of them throw an error.
 */
function post(message: PluginEnvelope): void {
  if (burstSize === 0) {
    setImmediate(() => {
      burstSize = 0;
    });
  }
  burstSize++;
  if (burstSize > maxMessageBurst) throw new Error(`sent more than ${maxMessageBurst} messages at once`);
  process.parentPort.postMessage({ pluginId, src: "bg", ...message });
}

async function handleMessage(envelope: PluginEnvelope | undefined): Promise<void> {
  if (typeof envelope?.type !== "string") return;
  if (envelope.type === ack && requests.settle(envelope)) return;
  // The host's ping and the pong contain no plugin ID. Messages with one are the plugin's own, which may use the same
  // names.
  if (envelope.type === "ping" && !envelope.pluginId) process.parentPort.postMessage({ type: "pong" });
  else if (envelope.type === shutdown) await shutDown();
  else if (envelope.type === diagnostics) await answerDiagnostics(envelope.reqId);
  else program.onMessage?.(envelope);
}

async function shutDown(): Promise<void> {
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
