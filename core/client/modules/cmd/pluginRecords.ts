/** Types of the plugin system that the window, the host and the plugins' processes share. */

/** The validated content of a plugin's "manifest.json". */
export interface PluginManifest {
  /** Lower-case letters, digits and "-". Also the name of the plugin's folders. */
  id: string;
  name: string;
  version: string;
  hostApi: "2";
  /** "ui": only screens in the window. "ui+bg": also a background process. */
  kind: "ui" | "ui+bg";
  /** The oldest client version that the plugin supports. */
  minHost?: string;
  /** Whether the window must be reloaded before new code takes effect. */
  requiresReload?: boolean;
  entry: {
    background?: string;
    settings?: PluginSlot;
    panels?: Record<string, PluginSlot>;
  };
  /** Path of an image for the plugin manager. */
  icon?: string;
  diagnostics?: PluginDiagnostics;
  capabilities?: string[];
  contributions?: Partial<Record<PluginAnchor, PluginContribution[]>>;
}

/** A screen of a plugin: the path of its module, optionally with the size of its window. */
export type PluginSlot = string | PluginSlotRecord;
export interface PluginSlotRecord {
  file: string;
  /** "scroll" adds a scroll bar to pages of any height; with "fill", the plugin does its own scrolling. */
  layout?: "fill" | "scroll";
  width?: number;
  height?: number;
}

export interface PluginDiagnostics {
  level?: "error" | "warn" | "info" | "debug" | "trace";
  /** The plugin's own log file, as "@data/" and a path relative to its data folder. */
  logPath?: string;
}

/** Positions in the window where a plugin can add buttons and menu entries. */
export const pluginAnchors = [
  "composerLeft",
  "composerRight",
  "toolbarButtons",
  "topMenuItems",
  "clipItems",
  "menuItems",
  "contextMenu",
] as const;
export type PluginAnchor = (typeof pluginAnchors)[number];

/** A button or menu entry of a plugin. */
export interface PluginContribution {
  id: string;
  /** Sent to the plugin when the user clicks on it. */
  action: string;
  /** Name in the icon font, without "fa-". */
  icon?: string;
  label?: string;
  hint?: string;
  /** For menus of messages: the type of message, such as "message:text". */
  target?: string;
}

/** The current state of a plugin. Not stored between runs of the client. */
export interface PluginHealth {
  /** Plugins may also report states of their own. */
  state: "inactive" | "active" | "running" | "error" | "disabled" | "blocked" | (string & {});
  /** Why the plugin may not run, or the reason that the plugin reported. */
  reason: string;
  /** The last failure: "exit " and the exit code, or an error message. */
  lastError: string;
  /** The last line that a failed process printed. */
  lastOutput?: string;
  bgAlive: boolean;
  /** Defined by the plugin. The manager shows `missing` (a list of texts) and `hint` (a text). */
  details: unknown;
}

/** A row in the plugin manager. */
export interface PluginManagerRow {
  id: string;
  name: string;
  version: string;
  /** Empty when the manifest can't be read. */
  kind: string;
  enabled: boolean;
  /** Whether the background process starts with the plugin and isn't stopped when it is idle. */
  keepAlive: boolean;
  capabilities: string[];
  hasSettings: boolean;
  requiresReload: boolean;
  iconDataUri: string | null;
  health: PluginHealth | { state: string; reason: string };
}

/** Everything known about the state of a plugin, for troubleshooting. */
export interface PluginDiagnosticsReport {
  id: string;
  version: string | null;
  health: PluginHealth | null;
  /** The last lines that the plugin's process printed. */
  bgOutput: string[] | null;
  /** The end of the plugin's own log file. */
  pluginLog: string | null;
  /** The report that the plugin returned, or why it returned none. Empty if it wasn't asked. */
  collect: unknown;
}

/** The open dialog, such as "UIN-12" or "UID-7", and whether the user can write a message in it. */
export interface DialogContext {
  dialogId: string | null;
  composerAvailable: boolean;
}

/** A displayed message, in the form that plugins get. */
export interface PluginMessage {
  msgIdx: number;
  msgType: number;
  /** The author's user number. */
  uin: number;
  own: boolean;
  text: string;
}

/** A message in the stream to which a plugin has subscribed. */
export interface PluginMessageItem extends PluginMessage {
  state: "new" | "edited" | "removed";
  /** Whether the message was loaded from the history, not just received. */
  history: boolean;
}

/** A note that a plugin adds below a message. */
export interface MessageNote {
  label?: string;
  text?: string;
  /** Shows the note instead of the message's text. */
  hideOriginal?: boolean;
}

/** What the window needs to run a plugin's screens. */
export interface PluginActivation {
  id: string;
  codePath: string;
  /** With texts in the user's language. */
  manifest: PluginManifest;
  messageStream: boolean;
}
