/**
 * The part of private calls that is loaded at start: the buttons that place a call, and the events that load the call
 * unit. The buttons are disabled while a call, a conference or a webinar uses the media session.
 */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovMediaSession } from "../../../modules/ovtools/media/mediaSession.ts";
import { type EventHandlers, lazyLoad } from "../../../modules/ovtools/other/lazy.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { headButtons, personActions } from "../../service/contributionPoints.ts";
import { ovConst } from "../../service/ovConst.ts";
import { text } from "../../ui/texts.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    startAudioCall(uin: number): void;
    startVideoCall(uin: number): void;
    /** Shares the user's screen with the partner. */
    startShareCall(uin: number): void;
    /** Hangs up, at the user's request or because the connection to the server is lost. */
    stopCurrentCall(): void;
  }
}

const startEvents = ["startAudioCall", "startVideoCall", "startShareCall"] as const;
/** Events for a call that is ringing or running. */
const callEvents = [
  "sc_media_call_start_ok",
  "sc_media_call_accept",
  "sc_media_ready",
  "sc_media_offer",
  "sc_media_answer",
  "sc_media_ice_candidate",
  "sc_media_change_settings",
  "sc_media_call_error",
  "sc_media_incoming_call_accepted_by_another_cid",
  "mediaCallMessage",
  "changeStateForUser",
  "stopCurrentCall",
  "resetStartOrphans",
  "serverRefused",
] as const;
export type CallUnit = EventHandlers<(typeof startEvents | typeof callEvents)[number] | "sc_media_call">;

/** Delay before the next call: the server and the other client have to finish the last one first. */
const redialDelayMs = 2000;

/** State of the call for the buttons at the head of the conversation. */
const shown = { isRunning: false, isChecking: false, isPausing: false, time: "" };

export function showCall(changes: Partial<typeof shown>): void {
  Object.assign(shown, changes);
  headButtons.changed();
}

export function addPrivateCalls(root: RootScope): void {
  const withCalls = lazyLoad<CallUnit>(async () => (await import("./index.ts")).createCalls(root));
  let isRequested = false;
  // Once the unit is loading, it gets all events in order. Before that there is no call that they could concern.
  const forward = <N extends keyof CallUnit>(name: N, loadsUnit: boolean) =>
    root.$on(name, (_event, args) => {
      isRequested ||= loadsUnit;
      if (isRequested) withCalls((unit) => (unit[name] as (...values: unknown[]) => void)(...args));
    });
  forward("sc_media_call", true);
  for (const name of startEvents) forward(name, true);
  for (const name of callEvents) forward(name, false);

  ovMediaSession.onChange((now, before) => {
    if (!now && before?.kind === ovMediaSession.KIND.PRIVATE) {
      showCall({ isPausing: true });
      setTimeout(() => showCall({ isPausing: false }), redialDelayMs);
    }
    headButtons.changed();
  });

  const isOnline = (uin: number) => root.$broadcast("getUserState", [uin]) !== ovConst.states.offline;
  const canCall = (uin: number) => !ovMediaSession.current() && !shown.isPausing && !shown.isChecking && isOnline(uin);
  const { QEnableVoiceCalls, QEnableVideoCalls } = CMD.RS;
  const kinds = [
    {
      id: "toolShareCall",
      event: "startShareCall",
      icon: "desktop",
      label: "call.shareScreen",
      right: QEnableVoiceCalls,
    },
    { id: "toolAudioCall", event: "startAudioCall", icon: "phone", label: "call.startVoice", right: QEnableVoiceCalls },
    {
      id: "toolVideoCall",
      event: "startVideoCall",
      icon: "video-camera",
      label: "call.startVideo",
      right: QEnableVideoCalls,
    },
  ] as const;
  for (const { id, event, icon, label, right } of kinds) {
    headButtons.add({
      ...{ id, icon, right, group: "call", label: () => text(label) },
      fits: ({ isConference, number }) => !shown.isRunning && !isConference && number !== ovConst.VerlaUIN,
      isDisabled: ({ number }) => !canCall(number),
      run: ({ number }) => void root.$broadcast(event, [number]),
    });
    if (event === "startShareCall") continue;
    personActions.add({
      ...{ id: event, icon, right, group: "person", order: 4, label: () => text(label) },
      fits: ({ uin, inDialog }) => !inDialog && uin !== ovConst.VerlaUIN && canCall(uin),
      run({ uin }) {
        root.$broadcast("OpenPrivate", [uin]);
        root.$broadcast(event, [uin]);
      },
    });
  }
  headButtons.add({
    ...{ id: "toolStopCall", icon: "phone", group: "call", danger: true, label: () => text("call.end") },
    caption: () => shown.time,
    fits: () => shown.isRunning,
    run: () => void root.$broadcast("stopCurrentCall"),
  });
}
