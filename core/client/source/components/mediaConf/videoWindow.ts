/** The window of a video conference: the tiles of its members, and who receives whose large picture. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { isSameConnection, MediaConfStateCode } from "../../../modules/ovtools/media/confSignals.ts";
import { canBlur } from "../../../modules/ovtools/media/mediaBlur.ts";
import { MediaWindow } from "../../../modules/ovtools/media/mediaWindow.ts";
import type { OvVideoConf } from "../../../modules/ovtools/media/videoConf.ts";
import { type TileUser, VideoConfGrid } from "../../../modules/ovtools/media/videoConfGrid.ts";
import type { EventArgs, RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { toast } from "../../ui/overlays.ts";
import { text } from "../../ui/texts.ts";
import { nameOrNumber } from "../../ui/unknownName.ts";
import { conferencePanel } from "./confPanel.ts";
import type { TellMembers } from "./index.ts";

const codes = MediaConfStateCode;

/** How a message from a member changes their tile. */
const tileUpdates: Record<string, Partial<TileUser>> = {
  [codes.microphoneOff]: { audioActive: false, speaking: false },
  [codes.microphoneOn]: { audioActive: true, speaking: false },
  [codes.speaking]: { speaking: true },
  [codes.silent]: { speaking: false },
  [codes.cameraOn]: { videoActive: true },
  [codes.cameraOff]: { videoActive: false },
};

/** How often the list of members is requested, in case a notification was lost. */
const pollIntervalMs = 15_000;

interface VideoWindowOptions {
  root: RootScope;
  conference: OvVideoConf;
  tell: TellMembers;
  leave(): void;
  signal: AbortSignal;
}

/** Opens the window. Returns the handlers for events of the conference. */
export function showVideoWindow({ root, conference, tell, leave, signal }: VideoWindowOptions) {
  const self = Number(ovConst.UserInfo.UIN);
  /** Connection ID of each member. */
  const connections = new Map<number, string>();
  /** Members who have requested the user's large picture. */
  const viewers = new Set<number>();
  /** The member whose large picture the user has requested, or 0. */
  let target = 0;

  const grid = new VideoConfGrid({
    selfUIN: self,
    onSpotlight(before) {
      if (before && before === target) releaseLarge();
      requestLarge();
    },
  });
  const panel = conferencePanel({
    ...{ conference, tell, leave, signal },
    layout: [
      ["camera-combo", "mic-combo", "maxmin", "collapse", "hangup"],
      canBlur() ? ["speaker-combo", "blur", "timer"] : ["speaker-combo", "timer"],
    ],
    more: {
      onCameraToggle: (isOff) => void toggleCamera(isOff),
      onCameraSelect: (id) => conference.switchCamera(id),
      onBlurToggle(isOn) {
        const strength = Number(ovConst.ClientSettings.BackgroundBlurStrength);
        void conference.setBackgroundBlur(isOn ? strength : undefined);
      },
      onMaxToggle: (isFull) => box.maximize(isFull),
      onCollapseToggle: (isCollapsed) => box.setMode(isCollapsed ? "collapsed" : "float"),
    },
  });
  const box = new MediaWindow({
    storageKey: "ovVConfWindow",
    onModeChange(mode, before) {
      panel.set({ collapsed: mode === "collapsed", maximized: mode === "full" });
      if (mode === "collapsed") grid.setSpotlight(0);
      else if (before === "collapsed") grid.resume();
    },
  });

  /** Requests the large picture of the member in the spotlight, once their camera is on. */
  function requestLarge(): void {
    const { spotlight } = grid;
    if (spotlight === self || spotlight === target || !grid.get(spotlight)?.videoActive) return;
    target = spotlight;
    tell(codes.largeWanted, { Target: target });
  }

  function releaseLarge(): void {
    tell(codes.largeReleased, { Target: target });
    conference.sendBigUnsub(target);
    grid.setPicture(target, "large", undefined);
    target = 0;
  }

  async function toggleCamera(isOff: boolean): Promise<void> {
    conference.muteCamera(isOff);
    try {
      if (!isOff && !conference.cameraStream) await conference.startCamera();
    } catch (failure) {
      cameraFailed(failure as Error);
    }
  }

  function cameraFailed(failure: Error): void {
    console.error(`[videoConf] camera on failed: ${failure}`);
    toast(text("conf.noCamera"), "error");
    cameraChanged();
  }

  /** Updates the user's own tile and notifies the other members. */
  function cameraChanged(): void {
    // The user has turned the blur on, but the computer is too slow for it.
    if (panel.state.blur && !conference.isBlurred) toast(text("call.blurTooSlow"));
    panel.set({ cameraOff: conference.isCameraOff, blur: conference.isBlurred });
    grid.setPicture(self, "small", conference.cameraStream);
    tell(conference.isCameraOff ? codes.cameraOff : codes.cameraOn);
    void publish();
  }

  async function publish(): Promise<void> {
    if (!viewers.size) return;
    const mid = await conference.publishLarge();
    if (mid && !viewers.size) conference.unpublishLarge();
    else if (mid) tell(codes.largeReady, { mid });
  }

  function dropViewer(uin: number): void {
    if (viewers.delete(uin) && !viewers.size) conference.unpublishLarge();
  }

  function add({ UIN, CID, Audio, Video }: { UIN: number; CID: string; Audio: boolean; Video: boolean }): void {
    connections.set(UIN, CID);
    if (grid.has(UIN)) return;
    const name = nameOrNumber(root.getDisplayName(UIN), UIN);
    grid.set(UIN, { name, audioActive: Audio, videoActive: Video, speaking: false });
  }

  function remove(uin: number): void {
    dropViewer(uin);
    if (target === uin) target = 0;
    grid.remove(uin);
  }

  function fetchMembers(): void {
    root.SendCMDToServer([
      CMD.cs_get_media_conf_user_list,
      ovConst.SessionID,
      conference.uid,
      ({ Users }) => {
        if (signal.aborted || !Users) return;
        const present = new Set([self, ...Users.map(({ UIN }) => UIN)]);
        for (const uin of grid.uins) if (!present.has(uin)) remove(uin);
        Users.forEach(add);
      },
    ]);
  }

  function onBroadcast({ UIN, UID, cmd = "", Target, mid }: EventArgs<"media_conf_broadcast">[0]): void {
    if (UID !== conference.uid) return;
    grid.update(UIN, tileUpdates[cmd] ?? {});
    if (cmd === codes.cameraOn) requestLarge();
    if (cmd === codes.largeReady && UIN === target && mid) conference.sendBigSub(UIN, mid);
    if (!Target || !ovService.IM(Target) || !grid.has(UIN)) return;
    if (cmd === codes.largeWanted) {
      viewers.add(UIN);
      void publish();
    } else if (cmd === codes.largeReleased) {
      dropViewer(UIN);
    }
  }

  const name = nameOrNumber(root.getDisplayName(self), self);
  grid.set(self, { name, audioActive: !conference.isMuted, videoActive: false, speaking: false });
  box.body.append(grid.element);
  panel.mount(box.footer);
  box.start();

  root.$on("media_conf_broadcast", (_event, [message]) => onBroadcast(message), { signal });
  const left = ({ UIN, UID, CID }: EventArgs<"media_conf_leave">[0]) => {
    if (UID === conference.uid && UIN !== self && isSameConnection(connections.get(UIN), CID)) remove(UIN);
  };
  root.$on("media_conf_leave", (_event, [who]) => left(who), { signal });
  const joined = (who: EventArgs<"media_conf_user_joined">[0]) => {
    if (who.UID !== conference.uid) return;
    add(who);
    // The new member doesn't know yet whether the user's camera is on.
    tell(conference.isCameraOff ? codes.cameraOff : codes.cameraOn);
  };
  root.$on("media_conf_user_joined", (_event, [who]) => joined(who), { signal });
  fetchMembers();
  const poll = setInterval(fetchMembers, pollIntervalMs);
  signal.addEventListener("abort", () => {
    clearInterval(poll);
    panel.destroy();
    grid.destroy();
    box.destroy();
  });

  return {
    cameraChanged,
    /** Called after the first connection and after each reconnect. */
    negotiated(): void {
      tell(conference.isMuted ? codes.microphoneOff : codes.microphoneOn);
      cameraChanged();
      if (target) tell(codes.largeWanted, { Target: target });
    },
    pictureCame(uin: number, track: MediaStreamTrack, isLarge: boolean, ended: AbortSignal): void {
      const size = isLarge ? "large" : "small";
      grid.setPicture(uin, size, new MediaStream([track]));
      ended.addEventListener("abort", () => grid.endPicture(uin, size, track));
    },
  };
}
