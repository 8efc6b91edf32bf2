/**
 * What is there of private calls before the first one: the ways to place a call, and the events that load their unit.
 * The buttons follow the lock on the media, so that a call, a conference and a webinar shut each other out.
 */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovMediaSession } from "../../../modules/ovtools/media/mediaSession.ts";
import { type EventHandlers, lazyLoad } from "../../../modules/ovtools/other/lazy.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { headButtons, personActions } from "../../service/contributionPoints.ts";
import { ovConst } from "../../service/ovConst.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    startAudioCall(uin: number): void;
    startVideoCall(uin: number): void;
    /** Shows the user's screen to the partner. */
    startShareCall(uin: number): void;
    /** Hangs up: the user wants it, or the connection to the server is gone. */
    stopCurrentCall(): void;
  }
}

const placing = ["startAudioCall", "startVideoCall", "startShareCall"] as const;
const signals = [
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
export type CallUnit = EventHandlers<(typeof placing | typeof signals)[number] | "sc_media_call">;

/** A call with the same person begins anew after a moment: the server and the other client have to finish the last one. */
const pause = 2000;

/** What the head of the conversation shows of the call. */
const shown = { isRunning: false, isChecking: false, isPausing: false, time: "" };

export function showCall(news: Partial<typeof shown>): void {
  Object.assign(shown, news);
  headButtons.changed();
}

export function addPrivateCalls(root: RootScope): void {
  const withCalls = lazyLoad<CallUnit>(async () => (await import("./index.ts")).createCalls(root));
  let isWanted = false;
  // Once the unit is on its way it hears everything, in order; before, there is no call that the rest could concern.
  const hear = <N extends keyof CallUnit>(name: N, wakes: boolean) =>
    root.$on(name, (_event, args) => {
      isWanted ||= wakes;
      if (isWanted) withCalls((unit) => (unit[name] as (...values: unknown[]) => void)(...args));
    });
  hear("sc_media_call", true);
  for (const name of placing) hear(name, true);
  for (const name of signals) hear(name, false);

  ovMediaSession.onChange((now, before) => {
    if (!now && before?.kind === ovMediaSession.KIND.PRIVATE) {
      showCall({ isPausing: true });
      setTimeout(() => showCall({ isPausing: false }), pause);
    }
    headButtons.changed();
  });

  const isOnline = (uin: number) => root.$broadcast("getUserState", [uin]) !== ovConst.states.offline;
  const canCall = (uin: number) => !ovMediaSession.current() && !shown.isPausing && !shown.isChecking && isOnline(uin);
  const { QEnableVoiceCalls, QEnableVideoCalls } = CMD.RS;
  const kinds = [
    { id: "toolShareCall", event: "startShareCall", icon: "desktop", label: 604, right: QEnableVoiceCalls },
    { id: "toolAudioCall", event: "startAudioCall", icon: "phone", label: 605, right: QEnableVoiceCalls },
    { id: "toolVideoCall", event: "startVideoCall", icon: "video-camera", label: 606, right: QEnableVideoCalls },
  ] as const;
  for (const { id, event, icon, label, right } of kinds) {
    headButtons.add({
      ...{ id, icon, right, group: "call", label: () => ovService.Lang(label) },
      fits: ({ isConference, number }) => !shown.isRunning && !isConference && number !== ovConst.VerlaUIN,
      isDisabled: ({ number }) => !canCall(number),
      run: ({ number }) => void root.$broadcast(event, [number]),
    });
    if (event === "startShareCall") continue;
    personActions.add({
      ...{ id: event, icon, right, group: "person", order: 4, label: () => ovService.Lang(label) },
      fits: ({ uin, inDialog }) => !inDialog && uin !== ovConst.VerlaUIN && canCall(uin),
      run({ uin }) {
        root.$broadcast("OpenPrivate", [uin]);
        root.$broadcast(event, [uin]);
      },
    });
  }
  headButtons.add({
    ...{ id: "toolStopCall", icon: "phone", group: "call", danger: true, label: () => ovService.Lang(23) },
    caption: () => shown.time,
    fits: () => shown.isRunning,
    run: () => void root.$broadcast("stopCurrentCall"),
  });
}
