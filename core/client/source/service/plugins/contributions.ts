/*
 * Puts the buttons and menu entries of plugins' manifests into the window's contribution points,
 * and keeps their state. Each entry gets a `Control`, and the registered action reads its label,
 * visibility and disabled state from there through callbacks. `setState` is the one way to change
 * that state after the entry is added, and it notifies the point. A click marks the entry as
 * working, informs the plugin, and starts a timer that ends the work if nothing else does. The
 * plugin's `leaving` signal removes the control and is also handed to the point with the action.
 */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { type ContributionState, ovPluginMsg } from "../../../modules/cmd/pluginMsg.ts";
import { type PluginAnchor, type PluginContribution, pluginAnchors } from "../../../modules/cmd/pluginRecords.ts";
import { name } from "../../../modules/ovtools/other/fields.ts";
import type { Action, ContributionPoint } from "../../ui/contributions.ts";
import { toast } from "../../ui/overlays.ts";
import {
  attachActions,
  type ChosenMessage,
  dialogActions,
  inputButtons,
  menuActions,
  messageActions,
  toolbarActions,
} from "../contributionPoints.ts";
import type { ActivePlugin } from "./activePlugin.ts";
import type { PluginClient } from "./client.ts";
import { tellPluginHost } from "./hostChannel.ts";
import { slotOf } from "./panels.ts";

const defaultIcon = "puzzle-piece";
/** Timeout after which a button is enabled again, even if the plugin hasn't reported that its work is done. */
const workTimeoutMs = 15_000;

const { TEXT, REPLY, FORMATTED_TEXT, SOURCE_CODE, AUDIO, VIDEO, IMAGE_NEW, FILE_NEW, BUNDLE_FILES } = CMD.msgType;
/**
 * The message types that each target of a context menu entry covers. Groups can overlap: an
 * `AUDIO` message fits both "message:voice" and "message:media". "message:any" isn't listed,
 * because `fitsMessage` handles it before it looks here.
 */
const targets: Record<string, readonly number[] | undefined> = {
  "message:text": [TEXT, REPLY, FORMATTED_TEXT],
  "message:code": [SOURCE_CODE],
  "message:voice": [AUDIO],
  "message:media": [AUDIO, VIDEO],
  "message:image": [IMAGE_NEW],
  "message:file": [FILE_NEW, BUNDLE_FILES],
};

/** The contribution point and group of each anchor, and the part of the id that its buttons share. */
const anchors = {
  composerLeft: { point: inputButtons, group: "left", kind: "composer" },
  composerRight: { point: inputButtons, group: "right", kind: "composer" },
  toolbarButtons: { point: toolbarActions, group: "plugins", kind: "toolbar" },
  topMenuItems: { point: dialogActions, group: "plugins", kind: "popup" },
  clipItems: { point: attachActions, group: "plugins", kind: "popup" },
  menuItems: { point: menuActions, group: "plugins", kind: "menu" },
  contextMenu: { point: messageActions, group: "plugins", kind: "message" },
} as const satisfies Record<PluginAnchor, { point: object; group: string; kind: string }>;

/** Anchors whose buttons show only an icon. The label becomes the tooltip. */
const withoutLabel: readonly PluginAnchor[] = ["composerLeft", "composerRight", "toolbarButtons"];

/**
 * The current state of one entry. Clicks, reports of the plugin and the timer change the same
 * object, so the action's callbacks must read it anew and not copy its values.
 */
interface Control {
  item: PluginContribution;
  anchor: PluginAnchor;
  /**
   * The points take different subjects, hence `never`: through this field only `changed` is
   * called.
   */
  point: ContributionPoint<never, Action<never>>;
  isDisabled: boolean;
  isHidden: boolean;
  /**
   * Set at run time through `setState`. It takes precedence over the hint and the label of the
   * manifest.
   */
  label?: string;
  workTimer?: ReturnType<typeof setTimeout>;
}

/** The buttons and menu entries of plugins. */
export class PluginContributions {
  readonly #client: PluginClient;
  /**
   * The keys come from `keyOf` and don't contain the anchor, so an id should be unique within its
   * plugin: of two entries with the same id, only the later one can be found here.
   */
  readonly #controls = new Map<string, Control>();

  constructor(client: PluginClient) {
    this.#client = client;
  }

  /** Adds the plugin's entries to the window. They are removed when it is deactivated. */
  add(plugin: ActivePlugin): void {
    for (const anchor of pluginAnchors) {
      for (const item of plugin.manifest.contributions?.[anchor] ?? []) this.#add(plugin, anchor, item);
    }
  }

  /**
   * Changes only what is given; an absent field, or an empty label, leaves the old value. Throws
   * if the entry doesn't exist, which is also the case once its plugin is deactivated.
   */
  setState(pluginId: string, id: string, { loading, spinner, enabled, visible, label }: ContributionState): void {
    const control = this.#controls.get(keyOf(pluginId, id));
    if (!control) throw new Error(`unknown contribution: ${id}`);
    if (loading === false || spinner === false) clearTimeout(control.workTimer);
    if (loading === true || enabled === false) control.isDisabled = true;
    // `loading` and `enabled` share one flag, and this line has the last word: `{ loading: true,
    // enabled: true }` leaves the entry enabled.
    if (loading === false || enabled === true) control.isDisabled = false;
    if (typeof visible === "boolean") control.isHidden = !visible;
    if (label) {
      control.label = name(label);
      warnOfLabel(pluginId, control.anchor);
    }
    control.point.changed();
  }

  #add(plugin: ActivePlugin, anchor: PluginAnchor, item: PluginContribution): void {
    const { point, group, kind } = anchors[anchor];
    const { signal } = plugin.leaving;
    const key = keyOf(plugin.id, item.id);
    const common = { item, anchor, point: point as unknown as Control["point"] };
    const control: Control = { ...common, isDisabled: false, isHidden: false };
    this.#controls.set(key, control);
    if (item.label) warnOfLabel(plugin.id, anchor);
    signal.addEventListener("abort", () => {
      // A timer that fired after the control is deleted would call `setState` for an unknown
      // entry, which throws.
      clearTimeout(control.workTimer);
      this.#controls.delete(key);
    });
    const isButton = withoutLabel.includes(anchor);
    const action: Action<unknown> = {
      id: `plugin-${kind}-${plugin.id}-${item.id}`,
      group,
      order: 100,
      icon: item.icon || defaultIcon,
      // With the hint "Translate text" and the label "Translate", a toolbar button shows the hint
      // and a menu entry the label. The id is the last resort, so that no entry is without a name.
      label: () => control.label || (isButton && name(item.hint)) || name(item.label) || item.id,
      // The subject is a `ChosenMessage` only in the context menu, so the anchor is checked before
      // the cast.
      fits: (subject) =>
        !control.isHidden && (anchor !== "contextMenu" || fitsMessage(plugin.id, item, subject as ChosenMessage)),
      run: (subject) => {
        if (anchor === "contextMenu") {
          const { index, type } = (subject as ChosenMessage).message;
          this.#click(plugin, control, { msgIdx: index, msgType: type });
        } else {
          this.#click(plugin, control);
        }
      },
      // The entry of the message menu belongs to many messages, so it stays enabled.
      isDisabled: () => control.isDisabled && anchor !== "contextMenu",
    };
    (point as unknown as ContributionPoint<unknown, Action<unknown>>).add(action, { signal });
  }

  #click(plugin: ActivePlugin, control: Control, about: object = {}): void {
    const { id, action } = control.item;
    // Comes before the plugin is told, so that calls it makes in response are counted from zero.
    this.#client.limiter.reset(plugin.id);
    this.setState(plugin.id, id, { loading: true });
    // An entry of the message menu can be clicked again while it works. With clicks at 0 and 10
    // seconds, the first timer would end the second click's work at 15 seconds instead of 25.
    clearTimeout(control.workTimer);
    control.workTimer = setTimeout(() => this.setState(plugin.id, id, { loading: false }), workTimeoutMs);
    const payload = { action, context: { ...this.#client.context(), ...about } };
    const { contribution: type } = ovPluginMsg.std;
    tellPluginHost({ pluginId: plugin.id, src: "host", dst: "bg", type, payload });
    plugin.tell(type, payload);
    // A plugin without a background process can't react until one of its screens is open. For it, the action names the
    // screen to open.
    if (plugin.manifest.kind === "ui") void this.#openScreen(plugin, id, action);
  }

  async #openScreen(plugin: ActivePlugin, id: string, name: string): Promise<void> {
    // If the action names no screen, the entry stays in its working state until the plugin reports
    // or the timer runs out.
    if (!slotOf(plugin.manifest, name)) return;
    try {
      await this.#client.panels.open(plugin.id, name, true);
    } catch (failure) {
      toast((failure as Error).message, "error");
    }
    // Reached after a failure too, so the entry is usable again. The plugin may have been
    // deactivated during the wait; `setState` would then throw, and nobody handles the rejection
    // of this method.
    if (!plugin.leaving.signal.aborted) this.setState(plugin.id, id, { loading: false });
  }
}

const keyOf = (pluginId: string, id: string): string => `${pluginId}:${id}`;

function fitsMessage(
  pluginId: string,
  { target = "message:any" }: PluginContribution,
  { message }: ChosenMessage,
): boolean {
  if (target === "message:any") return true;
  const types = targets[target];
  if (!types) console.warn(`[plugin:${pluginId}] There is no target "${target}"`);
  // An unknown target fits no message, so its entry stays out of the menu. With "message:media", a
  // `VIDEO` message fits and a `TEXT` message doesn't.
  return types?.includes(message.type) ?? false;
}

/** Tells the plugin's author why the label isn't visible. */
function warnOfLabel(pluginId: string, anchor: PluginAnchor): void {
  if (withoutLabel.includes(anchor)) console.warn(`[plugin:${pluginId}] ${anchor} has hints alone: its label is one`);
}
