import type {
  DialogContext,
  MessageNote,
  PluginDiagnosticsReport,
  PluginHealth,
  PluginManagerRow,
  PluginMessage,
} from "./pluginRecords.ts";

/**
 * Who speaks in the plugin system: the window with the plugins' screens ("ui"), the host, and the process in which a
 * plugin works in the background ("bg"). Window and process never meet: the host passes on what it has checked.
 */
export type PluginParty = "ui" | "host" | "bg";

/** Every message of the plugin system. A request carries a `reqId`, and its answer, an "ack", the same one. */
export interface PluginEnvelope {
  type: string;
  /** Empty for what concerns no single plugin. */
  pluginId?: string;
  src?: PluginParty;
  dst?: PluginParty;
  payload?: unknown;
  reqId?: string;
  /** Why a request failed. An empty text counts as a success. */
  error?: string;
}

/** Names of messages that more than one party knows. */
export const ovPluginMsg = {
  std: {
    lifecycle: "lifecycle",
    healthCheck: "health.check",
    health: "health",
    diagnostics: "diagnostics.collect",
    shutdown: "shutdown",
    contribution: "contribution",
    contextChanged: "context.changed",
    messageRendered: "message.rendered",
    messageStream: "message.stream",
    ack: "ack",
  },
  svc: {
    downloadProgress: "svc.download.progress",
    downloadDone: "svc.download.done",
    downloadError: "svc.download.error",
    downloadCancel: "svc.download.cancel",
  },
} as const;

/** How long a request waits for its answer. */
export const answerTime = 15_000;
/** The user answers these, and may take any time. */
export const patientCalls: readonly string[] = ["alert", "client.reload"] satisfies (keyof WindowServedCalls)[];

/** A plugin that says more than this at once, or within a few seconds, is out of control. */
export const floodLimit = 5000;

type NoPayload = Record<string, never>;
interface Call<Payload, Answer> {
  payload: Payload;
  answer: Answer;
}

/** What the window asks of the host to manage plugins; in the name of none of them. */
export interface ManagerCalls {
  "manager.list": Call<NoPayload, PluginManagerRow[]>;
  /** Nothing when the user has chosen no package. */
  "manager.pickAndInstall": Call<NoPayload, PluginManagerRow | null>;
  "manager.remove": Call<{ id: string }, void>;
  "manager.enable": Call<{ id: string; enabled: boolean; lang: string }, PluginManagerRow>;
  "manager.keepAlive": Call<{ id: string; keepAlive: boolean }, PluginManagerRow>;
  "manager.check": Call<{ id: string }, PluginHealth | undefined>;
  "manager.activateEnabled": Call<{ lang: string }, PluginManagerRow[]>;
  "manager.collect": Call<{ id: string }, PluginDiagnosticsReport>;
  "manager.reportHealth": Call<{ id: string } & Partial<PluginHealth>, PluginHealth>;
}

/** What a plugin asks of the host, from its process or from its screens. */
export interface HostServedCalls {
  "context.subscribe": Call<NoPayload, true>;
  "context.unsubscribe": Call<NoPayload, true>;
  "message.subscribe": Call<NoPayload, true>;
  "message.unsubscribe": Call<NoPayload, true>;
  "storage.get": Call<{ key: string }, unknown>;
  "storage.set": Call<{ key: string; value: unknown }, unknown>;
  /** The text of one of the plugin's scripts, which its screens are made of. */
  "module.read": Call<{ path: string }, string>;
  "fs.tempPath": Call<NoPayload, string>;
  "fs.dataPath": Call<NoPayload, string>;
  "download.url": Call<{ id: string; url: string; dest: string }, { id: string }>;
  "download.serverFile": Call<{ id: string; fileRef: unknown }, never>;
  "download.cancel": Call<{ id: string }, void>;
}

/** What a plugin asks of the window. */
export interface WindowServedCalls {
  "composer.insert": Call<{ text: string; opts: { dialogId?: string } }, void>;
  "context.get": Call<NoPayload, DialogContext>;
  "context.ensureFile": Call<{ fileRef: unknown }, { path: string }>;
  notify: Call<{ level: string; text: string }, void>;
  /** Answered when the user has closed the message. */
  alert: Call<{ text: string; ok?: string }, void>;
  /** Answered when the user declines; else the window is gone. */
  "client.reload": Call<NoPayload, false>;
  "panel.open": Call<{ name: string }, void>;
  "panel.close": Call<{ name: string }, void>;
  "contribution.setState": Call<{ id: string; state: ContributionState }, void>;
  "message.replay": Call<{ dialogId: string }, { count: number }>;
  "message.get": Call<{ dialogId: string; msgIdx: number }, PluginMessage & { annotated: boolean }>;
  "message.annotate": Call<{ dialogId: string; msgIdx: number; note: MessageNote | null }, void>;
  "message.clearNotes": Call<{ dialogId: string | null }, { count: number }>;
}

/** How a plugin changes one of its buttons or menu entries; what is left out stays. */
export interface ContributionState {
  loading?: boolean;
  /** False ends the wait for the plugin without giving the button back. */
  spinner?: boolean;
  enabled?: boolean;
  visible?: boolean;
  label?: string;
}

/** The calls that the host passes on to the window. */
export const windowServed: ReadonlySet<string> = new Set<keyof WindowServedCalls>([
  "composer.insert",
  "context.get",
  "context.ensureFile",
  "notify",
  "alert",
  "client.reload",
  "panel.open",
  "panel.close",
  "contribution.setState",
  "message.replay",
  "message.get",
  "message.annotate",
  "message.clearNotes",
]);

/** Every request of the plugin system, whoever answers it. */
export type PluginCalls = ManagerCalls & HostServedCalls & WindowServedCalls;

/** What a call carries when it arrives: the sender may be anybody's program. */
export type Unchecked<Payload> = { [Member in keyof Payload]?: unknown };
