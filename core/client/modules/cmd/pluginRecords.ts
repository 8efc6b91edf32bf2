/** Records of the plugin system that travel between the window, the host and the plugins' processes. */

/** A plugin's "manifest.json", once it has been checked. */
export interface PluginManifest {
  /** Lower-case letters, digits and "-"; also the name of the plugin's folders. */
  id: string;
  name: string;
  version: string;
  hostApi: "2";
  /** "ui": screens in the window only. "ui+bg": also a background process. */
  kind: "ui" | "ui+bg";
  /** The oldest client that the plugin works with. */
  minHost?: string;
  /** New code takes effect only after the client's window has been loaded anew. */
  requiresReload?: boolean;
  entry: {
    background?: string;
    settings?: PluginSlot;
    panels?: Record<string, PluginSlot>;
  };
  /** A picture for the manager's list. */
  icon?: string;
  diagnostics?: PluginDiagnostics;
  capabilities?: string[];
  contributions?: Partial<Record<PluginAnchor, PluginContribution[]>>;
}

/** A screen: the path of its module, alone or with the size of its window. */
export type PluginSlot = string | PluginSlotRecord;
export interface PluginSlotRecord {
  file: string;
  /** "scroll" gives a page of any height a scroll bar; "fill" leaves that to the plugin. */
  layout?: "fill" | "scroll";
  width?: number;
  height?: number;
}

export interface PluginDiagnostics {
  level?: "error" | "warn" | "info" | "debug" | "trace";
  /** The plugin's own log, as "@data/" and a path below its data folder. */
  logPath?: string;
}

/** Places in the window that a plugin can add to. */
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
  /** What the plugin is told when it is clicked. */
  action: string;
  /** A name of the icon font, without its "fa-". */
  icon?: string;
  label?: string;
  hint?: string;
  /** For a message's menu: the kind of messages, as "message:text". */
  target?: string;
}

/** How a plugin does; kept while the client runs. */
export interface PluginHealth {
  /** A plugin may report other states than these. */
  state: "inactive" | "active" | "running" | "error" | "disabled" | "blocked" | (string & {});
  /** Why the plugin may not run, or what it said itself. */
  reason: string;
  /** The last failure: "exit " and an exit code, or a text. */
  lastError: string;
  /** The last line that a failed process wrote. */
  lastOutput?: string;
  bgAlive: boolean;
  /** The plugin's own; the manager shows `missing` (texts) and `hint` (a text). */
  details: unknown;
}

/** A plugin in the manager's list. */
export interface PluginManagerRow {
  id: string;
  name: string;
  version: string;
  /** Empty when the manifest can't be read. */
  kind: string;
  enabled: boolean;
  keepAlive: boolean;
  capabilities: string[];
  hasSettings: boolean;
  requiresReload: boolean;
  iconDataUri: string | null;
  health: PluginHealth | { state: string; reason: string };
}

/** All that is known of a plugin's state, for whoever looks for a fault. */
export interface PluginDiagnosticsReport {
  id: string;
  version: string | null;
  health: PluginHealth | null;
  /** The last lines of its process. */
  bgOutput: string[] | null;
  /** The end of its own log. */
  pluginLog: string | null;
  /** Its own report, or why there is none; nothing when it was not asked. */
  collect: unknown;
}

/** What is on the screen: the current dialog, as "UIN-12" or "UID-7", and whether a message can be written in it. */
export interface DialogContext {
  dialogId: string | null;
  composerAvailable: boolean;
}

/** A message on the screen, as plugins see it. */
export interface PluginMessage {
  msgIdx: number;
  msgType: number;
  /** Its author. */
  uin: number;
  own: boolean;
  text: string;
}

/** A message of the stream that a plugin has subscribed to. */
export interface PluginMessageItem extends PluginMessage {
  state: "new" | "edited" | "removed";
  /** It was loaded rather than received just now. */
  history: boolean;
}

/** What a plugin writes under a message. */
export interface MessageNote {
  label?: string;
  text?: string;
  /** The note stands in place of the message's own text. */
  hideOriginal?: boolean;
}

/** What the window is told to run a plugin's screens. */
export interface PluginActivation {
  id: string;
  codePath: string;
  /** Its texts are in the user's language. */
  manifest: PluginManifest;
  messageStream: boolean;
}
