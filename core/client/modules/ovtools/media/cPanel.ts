/**
 * The row of round controls of every call, conference and webinar. It has no call logic: it shows the state that it is
 * given, and calls the handlers.
 */
import { html, nothing, render, type TemplateResult } from "lit";
import { ifDefined } from "lit/directives/if-defined.js";
import { icon } from "../../../source/ui/elements.ts";
import { type MenuEntry, openMenu, toast } from "../../../source/ui/overlays.ts";
import { type TextKey, text } from "../../../source/ui/texts.ts";
import { chosenDevices, type DeviceChoice, type DeviceLists, rememberDevice } from "./callMedia.ts";

export type PanelControl = keyof typeof controls;
export type PanelLayout = readonly (readonly PanelControl[])[];

/**
 * Handlers of the controls. Each gets the new state. Those for devices return false or throw if the device can't be
 * used.
 */
export interface PanelHandlers {
  onRecord?(): void;
  onHangup?(): void;
  onMuteToggle?(isMuted: boolean): void;
  onMicSelect?(id: string): unknown;
  onCameraToggle?(isOff: boolean): void;
  onCameraSelect?(id: string): unknown;
  onSpeakerMuteToggle?(isMuted: boolean): void;
  onSpeakerSelect?(id: string): unknown;
  onBlurToggle?(isOn: boolean): void;
  onRotate?(): void;
  onFitToggle?(fills: boolean): void;
  onMaxToggle?(isMaximized: boolean): void;
  onCollapseToggle?(isCollapsed: boolean): void;
  onMirrorToggle?(isOn: boolean): void;
}

/** Rotates and mirrors a video with the classes in styles/calls.css. */
export function pictureHandlers({ classList }: Element): Pick<PanelHandlers, "onRotate" | "onMirrorToggle"> {
  let turns = 0;
  return {
    onRotate() {
      classList.remove(`turned${turns}`);
      turns = (turns + 1) % 4;
      classList.add(`turned${turns}`);
    },
    onMirrorToggle: (isOn) => void classList.toggle("mirrored", isOn),
  };
}

interface PanelState {
  muted: boolean;
  micVoiceActive: boolean;
  cameraOff: boolean;
  speakerMuted: boolean;
  /** Whether the partner is speaking. */
  speakerVoiceActive: boolean;
  recording: boolean;
  blur: boolean;
  fit: boolean;
  maximized: boolean;
  collapsed: boolean;
  mirrored: boolean;
  timer: string;
  /** The people in the call where no video shows them, or a notice that the connection is lost. */
  title: string;
}
interface SelectedDevices {
  mic: string;
  camera: string;
  speaker: string;
}

interface PanelOptions {
  layout: PanelLayout;
  /** Controls that the user may not use are disabled. */
  rights?: { hangup?: boolean; mute?: boolean; cameraOff?: boolean; record?: boolean };
  state?: Partial<PanelState>;
  handlers: PanelHandlers;
}

export class CPanel {
  readonly root = document.createElement("div");
  readonly rights: NonNullable<PanelOptions["rights"]>;
  readonly handlers: PanelHandlers;
  readonly state: PanelState = {
    ...{ muted: false, micVoiceActive: false, cameraOff: false, speakerMuted: false, speakerVoiceActive: false },
    ...{ recording: false, blur: false, fit: false, maximized: false, collapsed: false, mirrored: false },
    ...{ timer: "00:00:00", title: "" },
  };
  #layout: PanelLayout;
  devices: DeviceLists = { audioinput: [], audiooutput: [], videoinput: [] };
  readonly selected: SelectedDevices = { ...chosenDevices() };

  constructor({ layout, rights = {}, state = {}, handlers }: PanelOptions) {
    this.#layout = layout;
    this.rights = rights;
    this.handlers = handlers;
    this.root.className = "ov-call-panel";
    this.root.id = "cPanel";
    this.set(state);
  }

  /** Replaces the panel of an earlier call: the page has only one. */
  mount(container: HTMLElement): void {
    const other = document.getElementById("cPanel");
    if (other !== this.root) other?.remove();
    container.append(this.root);
  }

  set(changes: Partial<PanelState>): void {
    Object.assign(this.state, changes);
    this.#draw();
  }

  setDevices(devices: DeviceLists): void {
    this.devices = devices;
    this.#draw();
  }

  setSelected(selected: Partial<SelectedDevices>): void {
    Object.assign(this.selected, selected);
    this.#draw();
  }

  /** Selects a device. If it can't be used, shows an error and selects `fallback`. */
  async choose(
    device: keyof SelectedDevices,
    id: string,
    apply: (id: string) => unknown,
    fallback = this.selected[device],
  ): Promise<void> {
    this.setSelected({ [device]: id });
    try {
      if ((await apply(id)) !== false) return rememberDevice(device, id);
    } catch (failure) {
      console.error(`The ${device} can't be used: ${failure}`);
    }
    // The call may have ended, or the user may have selected another device.
    if (!this.root.isConnected || this.selected[device] !== id) return;
    toast(text("call.noDevice"), "error");
    this.setSelected({ [device]: fallback });
  }

  setLayout(layout: PanelLayout): void {
    this.#layout = layout;
    this.#draw();
  }

  destroy(): void {
    this.root.remove();
  }

  #draw(): void {
    const rows = this.#layout.map(
      (row) => html`<div class="ov-call-row">${row.map((name) => controls[name](this))}</div>`,
    );
    const { title } = this.state;
    render([title ? html`<b class="ov-call-title" title=${title}>${title}</b>` : nothing, rows], this.root);
  }
}

interface Control {
  id: string;
  icon: string;
  label: TextKey;
  run(): void;
  /** Highlights the control: something is switched off, or is running. */
  isActive?: boolean;
  /** Like `isActive`, for a toggle button whose label stays the same. */
  isPressed?: boolean;
  isSpeaking?: boolean;
  isAllowed?: boolean | undefined;
  extraClass?: string;
}

function control(of: Control): TemplateResult {
  const { id, icon: name, label, run, isPressed, isActive = isPressed, isSpeaking, isAllowed, extraClass = "" } = of;
  const classes = `ov-call-control ${extraClass} ${isActive ? "active" : ""} ${isSpeaking ? "speaking" : ""}`;
  return html`<button
    type="button"
    id=${id}
    class=${classes}
    title=${text(label)}
    aria-label=${text(label)}
    aria-pressed=${ifDefined(isPressed)}
    ?disabled=${isAllowed === false}
    @click=${run}
  >
    ${icon(name)}
  </button>`;
}

/** A control with a menu of its devices. */
function combo(
  first: TemplateResult,
  kind: "Microphone" | "Camera" | "Speaker",
  devices: DeviceChoice[],
  chosen: string,
  choose: (id: string) => void,
) {
  const current = devices.find(({ deviceId }) => deviceId === chosen) ?? devices[0];
  const label = text(`call.select${kind}`);
  const nameOf = (device?: DeviceChoice) => device?.label || text(`call.default${kind}`);
  const entries = (): MenuEntry[] =>
    devices.map((device, index) => ({
      label: device.label || text(`call.nth${kind}`, index + 1),
      icon: device === current ? "check" : "fw",
      run: () => choose(device.deviceId),
    }));
  return html`<span class="ov-call-combo">
    ${first}
    ${
      devices.length
        ? html`<button
            type="button"
            class="ov-call-devices"
            title=${`${label}: ${nameOf(current)}`}
            aria-label=${label}
            @click=${({ currentTarget }: Event) => void openMenu(entries(), currentTarget as Element)}
          >
            ${icon("caret-down")}
          </button>`
        : nothing
    }
  </span>`;
}

/** Returns a click handler that toggles a part of the state and passes on the new value. */
function createToggle(
  panel: CPanel,
  part: keyof PanelState & string,
  notify: ((isOn: boolean) => void) | undefined,
): () => void {
  return () => {
    const isOn = !panel.state[part];
    panel.set({ [part]: isOn });
    notify?.call(panel.handlers, isOn);
  };
}

function micButton(panel: CPanel): TemplateResult {
  const { muted, micVoiceActive } = panel.state;
  return control({
    id: "muteCall",
    icon: muted ? "microphone-slash" : "microphone",
    label: muted ? "call.unmute" : "call.mute",
    isActive: muted,
    isSpeaking: !muted && micVoiceActive,
    isAllowed: panel.rights.mute,
    run: createToggle(panel, "muted", panel.handlers.onMuteToggle),
  });
}

function cameraButton(panel: CPanel): TemplateResult {
  const { cameraOff } = panel.state;
  return control({
    id: "cameraCall",
    icon: "video-camera",
    label: cameraOff ? "call.cameraOn" : "call.cameraOff",
    isActive: cameraOff,
    extraClass: cameraOff ? "struck" : "",
    isAllowed: panel.rights.cameraOff,
    run: createToggle(panel, "cameraOff", panel.handlers.onCameraToggle),
  });
}

const controls = {
  timer: ({ state }: CPanel) => html`<time id="callTime" title=${text("call.time")}>${state.timer}</time>`,

  record: ({ state, rights, handlers }: CPanel) =>
    control({
      id: "recordCall",
      icon: state.recording ? "stop" : "circle",
      label: !state.recording ? "call.record" : rights.record ? "call.stopRecording" : "call.recording",
      isActive: state.recording,
      isAllowed: rights.record,
      run: () => handlers.onRecord?.(),
    }),

  hangup: ({ rights, handlers }: CPanel) =>
    control({
      id: "cancelCall",
      icon: "phone",
      label: "call.end",
      extraClass: "hangup",
      isAllowed: rights.hangup,
      run: () => handlers.onHangup?.(),
    }),

  "mic-combo": (panel: CPanel) =>
    combo(micButton(panel), "Microphone", panel.devices.audioinput, panel.selected.mic, (id) => {
      void panel.choose("mic", id, (mic) => panel.handlers.onMicSelect?.(mic));
    }),

  "camera-combo": (panel: CPanel) =>
    combo(cameraButton(panel), "Camera", panel.devices.videoinput, panel.selected.camera, (id) => {
      void panel.choose("camera", id, (camera) => panel.handlers.onCameraSelect?.(camera));
    }),

  "speaker-combo": (panel: CPanel) => {
    const { speakerMuted, speakerVoiceActive } = panel.state;
    const button = control({
      id: "speakerCall",
      icon: speakerMuted ? "volume-off" : "volume-up",
      label: speakerMuted ? "call.speakerOn" : "call.speakerOff",
      isActive: speakerMuted,
      isSpeaking: speakerVoiceActive,
      run: createToggle(panel, "speakerMuted", panel.handlers.onSpeakerMuteToggle),
    });
    return combo(button, "Speaker", panel.devices.audiooutput, panel.selected.speaker, (id) => {
      // When a speaker fails, the call plays on the system's default.
      void panel.choose("speaker", id, (speaker) => panel.handlers.onSpeakerSelect?.(speaker), "");
    });
  },

  rotate: ({ handlers }: CPanel) =>
    control({ id: "rotateScreen", icon: "refresh", label: "call.rotate", run: () => handlers.onRotate?.() }),

  fit: (panel: CPanel) =>
    control({
      id: "fillFitScreen",
      icon: panel.state.fit ? "compress" : "expand",
      label: panel.state.fit ? "call.fit" : "call.fill",
      run: createToggle(panel, "fit", panel.handlers.onFitToggle),
    }),

  maxmin: (panel: CPanel) =>
    control({
      id: "minMaxScreen",
      icon: "arrows-alt",
      label: "call.maximize",
      isPressed: panel.state.maximized,
      run: createToggle(panel, "maximized", panel.handlers.onMaxToggle),
    }),

  collapse: (panel: CPanel) =>
    control({
      id: "collapseScreen",
      icon: panel.state.collapsed ? "window-restore" : "window-minimize",
      label: panel.state.collapsed ? "call.expand" : "call.collapse",
      isActive: panel.state.collapsed,
      run: createToggle(panel, "collapsed", panel.handlers.onCollapseToggle),
    }),

  mirror: (panel: CPanel) =>
    control({
      id: "mirrorScreen",
      icon: "exchange",
      label: "call.mirror",
      isPressed: panel.state.mirrored,
      run: createToggle(panel, "mirrored", panel.handlers.onMirrorToggle),
    }),

  blur: (panel: CPanel) =>
    control({
      id: "blurCall",
      icon: "magic",
      label: panel.state.blur ? "call.blurOff" : "call.blurOn",
      isActive: panel.state.blur,
      run: createToggle(panel, "blur", panel.handlers.onBlurToggle),
    }),
} satisfies Record<string, (panel: CPanel) => TemplateResult>;
