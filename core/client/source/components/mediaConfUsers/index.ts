import { html, nothing, render, type TemplateResult } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { isSameConnection, MediaConfStateCode } from "../../../modules/ovtools/media/confSignals.ts";
import { ovMediaSession } from "../../../modules/ovtools/media/mediaSession.ts";
import {
  participantOf,
  type WebinarActionName,
  type WebinarRequest,
  type WebinarState,
  webinarId,
} from "../../../modules/ovtools/media/webinarState.ts";
import type { EventArgs, RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { PlainRecord } from "../../../modules/ovtools/ovService/base/data.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { View } from "../../service/views.ts";
import { emptyState, icon, toolButton } from "../../ui/elements.ts";
import { personPicture } from "../../ui/person.ts";
import { scheduleDraw, scheduleIdleDraw } from "../../ui/scheduleDraw.ts";
import { type TextKey, text } from "../../ui/texts.ts";
import { nameOrNumber } from "../../ui/unknownName.ts";
import { MemberList } from "../confUserList/memberList.ts";
import { kindOf } from "../mediaConf/confButtons.ts";

type Entry = EventArgs<"media_conf_user_joined">[0];
interface Member extends Omit<Entry, "UID"> {
  DisplayName: string;
  speaking: boolean;
}

const invitationMs = 30_000;
/** How often the list is requested while the user isn't a member: the server only notifies members of changes. */
const pollIntervalMs = 15_000;

const codes = MediaConfStateCode;
/** How a message from a member changes their row. */
const memberUpdates: Record<string, Partial<Member>> = {
  [codes.microphoneOff]: { Audio: false, speaking: false },
  [codes.microphoneOn]: { Audio: true, speaking: false },
  [codes.speaking]: { speaking: true },
  [codes.silent]: { speaking: false },
  [codes.cameraOn]: { Video: true },
  [codes.cameraOff]: { Video: false },
};

/** Members of the media conference in the open dialog. In a webinar, organizers also manage here who may speak. */
export function createView(root: RootScope): View<"MediaConfUsers"> {
  let container: HTMLElement | undefined;
  let uid = 0;
  /** The user's own changes since the list was requested, which the answer may not contain yet. */
  let ownChanges: Partial<Member> = {};
  const people = new MemberList<Member>({
    root,
    label: text("mediaConf.participants"),
    ...{ fieldId: "filterMediaConfUsers", rowId: "mediaMember" },
    row,
    changed: () => draw(),
  });

  const nameOf = (uin: number) => nameOrNumber(root.getDisplayName(uin), uin);
  const stateNow = () => root.$broadcast("getWebinarState", [uid]);
  const isLedByMe = (state: WebinarState) => participantOf(state, String(ovConst.UserInfo.UIN))?.isOrganizer === true;
  const act = (action: WebinarActionName, payload: PlainRecord) => () => {
    root.$broadcast("sendWebinarAction", [action, payload]);
  };

  function add(entries: Omit<Entry, "UID">[]): void {
    for (const { UIN, CID, Audio, Video, Creator } of entries) {
      people.put({ UIN, CID, Audio, Video, Creator, DisplayName: nameOf(UIN), speaking: false });
    }
  }

  function update(uin: number, change: Partial<Member>): boolean {
    const member = people.get(uin);
    if (member) people.put({ ...member, ...change });
    return member !== undefined;
  }

  function load(): void {
    const requested = Number(root.GetChatID());
    if (requested !== uid) {
      people.clear();
      people.showAll();
    }
    uid = requested;
    fetchMembers(draw);
  }

  function fetchMembers(show: () => void): void {
    const requested = uid;
    ownChanges = {};
    root.SendCMDToServer([
      CMD.cs_get_media_conf_user_list,
      ovConst.SessionID,
      uid,
      ({ Users }) => {
        if (requested !== uid || !Users) return;
        people.clear();
        add(Users);
        update(Number(ovConst.UserInfo.UIN), ownChanges);
        show();
      },
    ]);
  }

  const draw = scheduleDraw(() => {
    if (container?.hidden !== false) return;
    const hasFound = people.draw();
    const state = stateNow();
    const requests = state && isLedByMe(state) ? state.requests : [];
    render(
      html`<div class="ov-panel">
        <div class="ov-form-row ov-members-head"><span>${text("mediaConf.participants")} (${people.size})</span></div>
        ${people.field}
        ${
          requests.length
            ? html`<section class="ov-requests" aria-label=${text("webinar.requests")}>
                <b>${text("webinar.requests")}</b>${requests.map(requestRow)}
              </section>`
            : nothing
        }
        ${hasFound ? people.element : emptyState("search", text("contacts.notFound"))}
      </div>`,
      container,
    );
  });

  function requestRow({ requestId, uin, requestedGrant }: WebinarRequest): TemplateResult {
    const approve = (granted: "voice" | "media", iconName: string, label: TextKey) =>
      toolButton({
        icon: iconName,
        label: text(label),
        run: act("webinar.request.approve", { requestId, granted, mediaSource: "unknown" }),
      });
    const isMedia = requestedGrant === "media";
    return html`<div class="ov-item ov-person-row" data-request=${uin}>
      <span class="ov-cut">${nameOf(Number(uin))}</span>
      <span class="ov-member-role">${text(isMedia ? "webinar.video" : "webinar.voice")}</span>
      <span class="ov-space"></span>
      ${isMedia ? [approve("media", "video-camera", "webinar.acceptVideo"), approve("voice", "microphone", "webinar.acceptVoice")] : approve("voice", "check", "webinar.accept")}
      ${toolButton({ icon: "times", label: text("webinar.reject"), run: act("webinar.request.reject", { requestId }) })}
    </div>`;
  }

  function row({ UIN, DisplayName, Video, Creator, Audio, speaking }: Member): TemplateResult {
    const state = stateNow();
    // Only participants of a webinar know who speaks there.
    const isWebinar = kindOf(root.$broadcast("getConfMediaStatus", [uid]) ?? {}) === ovConst.mediaConf.WEBINAR;
    return html`${personPicture(UIN, DisplayName, undefined, "small")}
      <span class="ov-cut">${DisplayName}</span>
      ${Video ? icon("video-camera") : nothing} ${Creator ? icon("star") : nothing}
      <span class="ov-space"></span>
      ${state ? webinarMarks(UIN, state) : isWebinar ? nothing : microphone(Audio, speaking)}`;
  }

  function microphone(isOn: boolean, isSpeaking = false): TemplateResult {
    return html`<span class="ov-member-mic" ?data-speaking=${isOn && isSpeaking}>
      ${icon(isOn ? "microphone" : "microphone-slash")}
    </span>`;
  }

  /** The participant's role and microphone. Organizers can also change those of others. */
  function webinarMarks(uin: number, state: WebinarState) {
    const participant = participantOf(state, uin);
    const canManage = isLedByMe(state) && !ovService.IM(uin);
    const targetUIN = String(uin);
    if (!participant || participant.grant === "none") {
      return canManage
        ? toolButton({ icon: "bullhorn", label: text("webinar.invite"), run: () => invite(targetUIN) })
        : nothing;
    }
    const isOn = participant.micState === "unmuted";
    return html`<span class="ov-member-role">${text(participant.grant === "media" ? "webinar.presenter" : "webinar.onAir")}</span>
      ${
        canManage && isOn
          ? toolButton({
              icon: "microphone",
              label: text("webinar.mute"),
              run: act("webinar.mic.forceMute", { targetUIN }),
            })
          : microphone(isOn)
      }
      ${
        canManage
          ? toolButton({
              icon: "times",
              label: text("webinar.revoke"),
              run: act("webinar.grant.revoke", { targetUIN, revoke: "all" }),
            })
          : nothing
      }`;
  }

  function invite(targetUIN: string): void {
    const about = { grant: "voice", mediaSource: "unknown", expiresAt: Date.now() + invitationMs };
    act("webinar.invite.create", { inviteId: webinarId("inv"), targetUIN, ...about })();
  }

  /** Redraws the list after changes by other users. */
  const scheduleUpdate = scheduleIdleDraw(draw, 0);
  root.$on("media_conf_user_joined", (_event, [who]) => {
    if (who.UID !== uid) return;
    add([who]);
    scheduleUpdate();
  });
  root.$on("media_conf_leave", (_event, [{ UID, UIN, CID }]) => {
    if (UID === uid && isSameConnection(people.get(UIN)?.CID, CID) && people.remove(UIN)) scheduleUpdate();
  });
  root.$on("media_conf_broadcast", (_event, [{ UID, UIN, cmd = "" }]) => {
    const change = memberUpdates[cmd];
    if (UID !== uid || !change) return;
    if (ovService.IM(UIN)) Object.assign(ownChanges, change);
    if (update(UIN, change)) scheduleUpdate();
  });
  root.$on("confUpdateUserInfo", (_event, [{ UIN, DisplayName }]) => {
    if (DisplayName && update(UIN, { DisplayName })) scheduleUpdate();
  });
  root.$on("webinar_state_changed", scheduleUpdate);
  // The user left the conference when the connection was lost, and other members may have changed since.
  root.$on("restoreMessage", () => void (container?.hidden === false && load()));
  // When the user joins, the server only notifies the other members.
  ovMediaSession.onChange((now) => {
    if (now?.phase === ovMediaSession.PHASE.ACTIVE && Number(now.id) === uid && container?.hidden === false) load();
  });
  setInterval(() => {
    const isInside = Number(ovMediaSession.current()?.id) === uid;
    if (container?.checkVisibility() && !isInside && ovConst.LoggedIn) fetchMembers(scheduleUpdate);
  }, pollIntervalMs);

  return {
    show(element) {
      container = element;
      people.restart();
      load();
      draw();
    },
  };
}
