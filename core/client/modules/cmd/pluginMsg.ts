import type {
  DialogContext,
  MessageNote,
  PluginDiagnosticsReport,
  PluginHealth,
  PluginManagerRow,
  PluginMessage,
} from "./pluginRecords.ts";

/**
 * Sender or receiver of a plugin message: the window with the plugins' screens ("ui"), the host, or a plugin's
 * background process ("bg"). Window and process never communicate directly: the host checks and forwards their
 * messages.
 */
export type PluginParty = "ui" | "host" | "bg";

/** The format of all plugin messages. The response to a request has the type "ack" and the same `reqId`. */
export interface PluginEnvelope {
  type: string;
  /** Empty if the message concerns no single plugin. */
  pluginId?: string;
  src?: PluginParty;
  dst?: PluginParty;
  payload?: unknown;
  reqId?: string;
  /** Why a request failed. An empty text means success. */
  error?: string;
}

/** Message types that more than one party uses. */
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

export const requestTimeoutMs = 15_000;
/** The user answers these calls, which may take any time. */
export const callsWithoutTimeout: readonly string[] = ["alert", "client.reload"] satisfies (keyof WindowServedCalls)[];

/** Maximum number of messages that a plugin may send in a burst. A plugin that exceeds it is stopped. */
export const maxMessageBurst = 5000;

type NoPayload = Record<string, never>;
interface Call<Payload, Answer> {
  payload: Payload;
  answer: Answer;
}

/** Requests from the window to the host that manage plugins. They aren't sent on behalf of a plugin. */
export interface ManagerCalls {
  "manager.list": Call<NoPayload, PluginManagerRow[]>;
  /** Returns null if the user chose no package. */
  "manager.pickAndInstall": Call<NoPayload, PluginManagerRow | null>;
  "manager.remove": Call<{ id: string }, void>;
  "manager.enable": Call<{ id: string; enabled: boolean; lang: string }, PluginManagerRow>;
  "manager.keepAlive": Call<{ id: string; keepAlive: boolean }, PluginManagerRow>;
  "manager.check": Call<{ id: string }, PluginHealth | undefined>;
  "manager.activateEnabled": Call<{ lang: string }, PluginManagerRow[]>;
  "manager.collect": Call<{ id: string }, PluginDiagnosticsReport>;
  "manager.reportHealth": Call<{ id: string } & Partial<PluginHealth>, PluginHealth>;
}

/** Requests from a plugin's process or screens to the host. */
export interface HostServedCalls {
  "context.subscribe": Call<NoPayload, true>;
  "context.unsubscribe": Call<NoPayload, true>;
  "message.subscribe": Call<NoPayload, true>;
  "message.unsubscribe": Call<NoPayload, true>;
  "storage.get": Call<{ key: string }, unknown>;
  "storage.set": Call<{ key: string; value: unknown }, unknown>;
  /** Returns the source of one of the plugin's scripts, from which its screens are built. */
  "module.read": Call<{ path: string }, string>;
  "fs.tempPath": Call<NoPayload, string>;
  "fs.dataPath": Call<NoPayload, string>;
  "download.url": Call<{ id: string; url: string; dest: string }, { id: string }>;
  "download.serverFile": Call<{ id: string; fileRef: unknown }, never>;
  "download.cancel": Call<{ id: string }, void>;
}

/** Requests from a plugin to the window. */
export interface WindowServedCalls {
  "composer.insert": Call<{ text: string; opts: { dialogId?: string } }, void>;
  "context.get": Call<NoPayload, DialogContext>;
  "context.ensureFile": Call<{ fileRef: unknown }, { path: string }>;
  notify: Call<{ level: string; text: string }, void>;
  /** Resolves when the user closes the message. */
  alert: Call<{ text: string; ok?: string }, void>;
  /** Only returns if the user declines; otherwise the window reloads. */
  "client.reload": Call<NoPayload, false>;
  "panel.open": Call<{ name: string }, void>;
  "panel.close": Call<{ name: string }, void>;
  "contribution.setState": Call<{ id: string; state: ContributionState }, void>;
  "message.replay": Call<{ dialogId: string }, { count: number }>;
  "message.get": Call<{ dialogId: string; msgIdx: number }, PluginMessage & { annotated: boolean }>;
  "message.annotate": Call<{ dialogId: string; msgIdx: number; note: MessageNote | null }, void>;
  "message.clearNotes": Call<{ dialogId: string | null }, { count: number }>;
}

/** Changes to one of a plugin's buttons or menu entries. Missing members stay as they are. */
export interface ContributionState {
  loading?: boolean;
  /** `false` cancels the timeout that would enable the clicked button again. */
  spinner?: boolean;
  enabled?: boolean;
  visible?: boolean;
  label?: string;
}

/** The calls that the host forwards to the window. */
export const windowServed = {
  "composer.insert": true,
  "context.get": true,
  "context.ensureFile": true,
  notify: true,
  alert: true,
  "client.reload": true,
  "panel.open": true,
  "panel.close": true,
  "contribution.setState": true,
  "message.replay": true,
  "message.get": true,
  "message.annotate": true,
  "message.clearNotes": true,
} satisfies Record<keyof WindowServedCalls, true>;

export type PluginCalls = ManagerCalls & HostServedCalls & WindowServedCalls;

/** The payload of a received call. Its members are unchecked, because any program may have sent it. */
export type Unchecked<Payload> = { [Member in keyof Payload]?: unknown };
