import "@vaadin/button";
import { html, nothing, render, type TemplateResult } from "lit";
import { unsafeHTML } from "lit/directives/unsafe-html.js";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { PageFile } from "../../../modules/ovtools/files/ovUploaderViaServer.ts";
import { ovMediaSession } from "../../../modules/ovtools/media/mediaSession.ts";
import { askHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { buildMediaPlayer, playerTime } from "../../../modules/ovtools/ovMediaPlayer/index.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import {
  type OvVoiceRecorder,
  type Recording,
  recordVoice,
} from "../../../modules/ovtools/ovVoiceRecording/ovVoiceRecorder.ts";
import { ovConst } from "../../service/ovConst.ts";
import { icon } from "../../ui/elements.ts";
import { FloatingWindow } from "../../ui/floatingWindow.ts";
import { askConfirmation, toast } from "../../ui/overlays.ts";
import { type TextKey, text } from "../../ui/texts.ts";
import { voiceSettings } from "./voiceSettings.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** Called at the end of the session. Stops the recording; the promise resolves when it is on disk. */
    keepRecording(): Promise<void> | undefined;
  }
}

/** Recording goes on for this long after the click, as users are often still speaking. */
const trailingMs = 500;
const tickMs = 200;

interface Target {
  id: string;
  title: string;
}

let openWindow: { focus(): void } | undefined;

/**
 * Records a voice message. Users can read and write meanwhile: it goes to the dialog that is open when they send it,
 * and the window shows the name of that dialog.
 */
export function showAudioMessageModal(root: RootScope, getTarget: () => Target | undefined): void {
  if (openWindow) {
    openWindow.focus();
    return;
  }
  const { encoding, bitRate, timeLimit } = voiceSettings();
  let phase: "idle" | "starting" | "recording" | "stopping" | "preview" = "idle";
  let recorder: OvVoiceRecorder | undefined;
  let recording: PageFile | undefined;
  let name = "";
  let stopped: Promise<void> | undefined;
  let lastTarget = getTarget();
  let player: TemplateResult | undefined;
  let address = "";
  let seconds = 0;
  let ticks: ReturnType<typeof setInterval> | undefined;
  const closing = new AbortController();
  const box = new FloatingWindow({
    id: "voiceMessage",
    title: text("voice.title"),
    width: 360,
    height: 256,
    leave: () => void leave(),
  });
  box.body.dataset.unsaved = "";

  async function start(): Promise<void> {
    phase = "starting";
    name = recordingName(encoding);
    draw();
    try {
      recorder = await recordVoice({ encoding, bitRate, timeLimit, lost: () => void stop(0), soFar: setRecording });
    } catch (failure) {
      toast(text("voice.failed", describeError(failure)), "error");
      close();
      return;
    }
    // The window may have been closed before the user allowed the microphone.
    if (closing.signal.aborted) return recorder.cancel();
    phase = "recording";
    const begin = Date.now();
    ticks = setInterval(() => {
      seconds = Math.floor((Date.now() - begin) / 1000);
      // With the usual delay, as the send button takes the place of the stop button, which the user may be about to
      // click.
      if (seconds >= timeLimit) void stop();
      draw();
    }, tickMs);
    draw();
  }

  function stop(delay = trailingMs): Promise<void> | undefined {
    if (phase === "recording") stopped = finish(delay);
    return stopped;
  }

  async function finish(delay: number): Promise<void> {
    phase = "stopping";
    clearInterval(ticks);
    draw();
    await new Promise((resolve) => setTimeout(resolve, delay));
    if (closing.signal.aborted) return;
    const finished = await recorder?.finish().catch((failure: Error) => {
      toast(text("voice.failed", failure.message), "error");
      close();
    });
    if (!finished || closing.signal.aborted) return;
    recorder = undefined;
    phase = "preview";
    seconds = finished.seconds;
    const persisted = setRecording(finished);
    address = URL.createObjectURL(finished.file);
    const controls = { download: false };
    const preview = buildMediaPlayer({
      kind: "audio",
      href: address,
      duration: seconds,
      compact: true,
      volumePosition: "left",
      controls,
    });
    player = html`${unsafeHTML(preview.text)}`;
    draw();
    await persisted;
  }

  function setRecording({ file, seconds: Duration }: Recording): Promise<void> | undefined {
    recording = { file: new File([file], name, { type: file.type }), Type: CMD.msgType.AUDIO, Duration };
    return persist();
  }

  /** Stores the recording on disk, so that it isn't lost if the page ends before it is sent. */
  function persist(): Promise<void> | undefined {
    lastTarget = getTarget() ?? lastTarget;
    if (!recording || !lastTarget || closing.signal.aborted) return undefined;
    return root.keepPageFile(lastTarget.id, recording);
  }

  function send(): void {
    const target = getTarget();
    if (!recording || !target) return;
    void keepCopy(recording.file, recordingName(encoding));
    root.sendPageFile(target.id, recording);
    close();
  }

  async function leave(): Promise<void> {
    const isConfirmed =
      phase === "idle" ||
      (await askConfirmation({
        message: text("voice.discard"),
        confirm: text("voice.discardIt"),
        cancel: text("cancel"),
        danger: true,
        signal: closing.signal,
      }));
    if (!isConfirmed) return;
    close();
    root.dropPageFile(name);
  }

  function close(): void {
    closing.abort();
    clearInterval(ticks);
    recorder?.cancel();
    URL.revokeObjectURL(address);
    box.close();
    openWindow = undefined;
  }

  function draw(): void {
    const target = getTarget();
    const isRecording = phase === "recording" || phase === "stopping";
    const sign = isRecording ? html`<span>${icon("circle")} ${text("voice.recording")}</span>` : text("voice.ready");
    const action = {
      idle: html`<vaadin-button theme="primary" @click=${start}>${icon("microphone")} ${text("voice.start")}</vaadin-button>`,
      starting: html`<vaadin-button disabled>${text("voice.start")}</vaadin-button>`,
      recording: html`<vaadin-button @click=${() => void stop()}>${icon("stop")} ${text("voice.stop")}</vaadin-button>`,
      stopping: html`<vaadin-button disabled>${text("voice.stop")}</vaadin-button>`,
      preview: html`<vaadin-button theme="primary" ?disabled=${!target} @click=${send}>${text("send")}</vaadin-button>`,
    }[phase];
    const receiver = target ? text("voice.to", target.title) : text("voice.noDialog");
    render(
      html`<div class="ov-voice" ?data-recording=${isRecording}>
        <output class="ov-voice-time">${playerTime(seconds)} / ${playerTime(timeLimit)}</output>
        <div class="ov-voice-player">${player ?? sign}</div>
        <span class="ov-voice-to ov-cut">${phase === "preview" ? receiver : nothing}</span>
        ${action}
      </div>`,
      box.body,
    );
  }

  const onDialogChange = () => {
    draw();
    void persist();
  };
  root.$on("fillChatFrame", () => queueMicrotask(onDialogChange), { signal: closing.signal });
  root.$on("removeFrameChat", () => queueMicrotask(draw), { signal: closing.signal });
  root.$on("keepRecording", () => stop(0), { signal: closing.signal });
  // What the user says in a call isn't part of the message.
  const stopListening = ovMediaSession.onChange((now) => now?.phase === ovMediaSession.PHASE.ACTIVE && void stop(0));
  closing.signal.addEventListener("abort", stopListening);
  openWindow = { focus: () => box.body.querySelector("vaadin-button")?.focus() };
  draw();
  box.show(true);
}

const micReasons: Record<string, TextKey> = { denied: "microphone.denied", nodevice: "microphone.none" };

function describeError(failure: unknown): string {
  const known = micReasons[ovService.micErrorReason(failure)];
  return known ? text(known) : (failure as Error).message;
}

function recordingName(extension: string): string {
  const { ClientType = "web", UIN } = ovConst.UserInfo;
  return `audio-record-${ClientType}-${UIN}-${ovService.formatDate(new Date(), "yyyymmdd-hhnnss")}.${extension}`;
}

/** Saves a copy of the sent message if the user has set a folder for copies. Its name contains the time of sending. */
async function keepCopy(file: File, name: string): Promise<void> {
  const folder = ovConst.ClientSettings.AudioMsgSavePath;
  if (!folder) return;
  try {
    await askHost(CMD.ce_chunk_media, new Uint8Array(await file.arrayBuffer()), name, file.type, folder);
    await askHost(CMD.ce_finish_media, name);
  } catch (failure) {
    toast(text("voice.notKept", (failure as Error).message), "error");
  }
}
