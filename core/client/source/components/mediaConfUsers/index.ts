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
import { text } from "../../ui/texts.ts";
import { nameOrNumber } from "../../ui/unknownName.ts";
import { MemberList } from "../confUserList/memberList.ts";
import { kindOf } from "../mediaConf/confButtons.ts";

type Entry = EventArgs<"media_conf_user_joined">[0];
interface Member extends Omit<Entry, "UID"> {
  DisplayName: string;
  speaking: boolean;
}

const invitationTime = 30_000;
/** Milliseconds between two looks at who is there, for those who are not: the server tells only members who comes and goes. */
const pollInterval = 15_000;

const codes = MediaConfStateCode;
/** What a member tells of himself, as his row shows it. */
const news: Record<string, Partial<Member>> = {
  [codes.microphoneOff]: { Audio: false, speaking: false },
  [codes.microphoneOn]: { Audio: true, speaking: false },
  [codes.speaking]: { speaking: true },
  [codes.silent]: { speaking: false },
  [codes.cameraOn]: { Video: true },
  [codes.cameraOff]: { Video: false },
};

/** Who is in the voice or video conference or the webinar of the open dialog; there organizers give the word. */
export function createView(root: RootScope): View<"MediaConfUsers"> {
  let place: HTMLElement | undefined;
  let uid = 0;
  /** What the user has told of himself since the list was asked for: the answer doesn't know it yet. */
  let told: Partial<Member> = {};
  const people = new MemberList<Member>({
    root,
    label: ovService.Lang(768),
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
    const asked = Number(root.GetChatID());
    if (asked !== uid) people.clear();
    uid = asked;
    askWhoIsThere(draw);
  }

  function askWhoIsThere(show: () => void): void {
    const asked = uid;
    told = {};
    root.SendCMDToServer([
      CMD.cs_get_media_conf_user_list,
      ovConst.SessionID,
      uid,
      ({ Users }) => {
        if (asked !== uid || !Users) return;
        people.clear();
        add(Users);
        update(Number(ovConst.UserInfo.UIN), told);
        show();
      },
    ]);
  }

  const draw = scheduleDraw(() => {
    if (place?.hidden !== false) return;
    const hasFound = people.draw();
    const state = stateNow();
    const requests = state && isLedByMe(state) ? state.requests : [];
    render(
      html`<div class="ov-panel">
        <div class="ov-form-row ov-members-head"><span>${ovService.Lang(768)} (${people.size})</span></div>
        ${people.field}
        ${
          requests.length
            ? html`<section class="ov-requests" aria-label=${ovService.Lang(910)}>
                <b>${ovService.Lang(910)}</b>${requests.map(requestRow)}
              </section>`
            : nothing
        }
        ${hasFound ? people.element : emptyState("search", text("contacts.notFound"))}
      </div>`,
      place,
    );
  });

  function requestRow({ requestId, uin, requestedGrant }: WebinarRequest): TemplateResult {
    const approve = (granted: "voice" | "media", iconName: string, label: 913 | 940 | 941) =>
      toolButton({
        icon: iconName,
        label: ovService.Lang(label),
        run: act("webinar.request.approve", { requestId, granted, mediaSource: "unknown" }),
      });
    const isMedia = requestedGrant === "media";
    return html`<div class="ov-item ov-person-row" data-request=${uin}>
      <span class="ov-cut">${nameOf(Number(uin))}</span>
      <span class="ov-member-role">${ovService.Lang(isMedia ? 911 : 912)}</span>
      <span class="ov-space"></span>
      ${isMedia ? [approve("media", "video-camera", 940), approve("voice", "microphone", 941)] : approve("voice", "check", 913)}
      ${toolButton({ icon: "times", label: ovService.Lang(914), run: act("webinar.request.reject", { requestId }) })}
    </div>`;
  }

  function row({ UIN, DisplayName, Video, Creator, Audio, speaking }: Member): TemplateResult {
    const state = stateNow();
    // Whoever is not in a webinar can't know who speaks there.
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

  /** Whoever leads the webinar can do something about everybody else. */
  function webinarMarks(uin: number, state: WebinarState) {
    const participant = participantOf(state, uin);
    const leads = isLedByMe(state) && !ovService.IM(uin);
    const targetUIN = String(uin);
    if (!participant || participant.grant === "none") {
      return leads
        ? toolButton({ icon: "bullhorn", label: ovService.Lang(917), run: () => invite(targetUIN) })
        : nothing;
    }
    const isOn = participant.micState === "unmuted";
    return html`<span class="ov-member-role">${ovService.Lang(participant.grant === "media" ? 907 : 905)}</span>
      ${
        leads && isOn
          ? toolButton({
              icon: "microphone",
              label: ovService.Lang(916),
              run: act("webinar.mic.forceMute", { targetUIN }),
            })
          : microphone(isOn)
      }
      ${
        leads
          ? toolButton({
              icon: "times",
              label: ovService.Lang(915),
              run: act("webinar.grant.revoke", { targetUIN, revoke: "all" }),
            })
          : nothing
      }`;
  }

  function invite(targetUIN: string): void {
    const about = { grant: "voice", mediaSource: "unknown", expiresAt: Date.now() + invitationTime };
    act("webinar.invite.create", { inviteId: webinarId("inv"), targetUIN, ...about })();
  }

  /** What others do. */
  const follow = scheduleIdleDraw(draw, 0);
  root.$on("media_conf_user_joined", (_event, [who]) => {
    if (who.UID !== uid) return;
    add([who]);
    follow();
  });
  root.$on("media_conf_leave", (_event, [{ UID, UIN, CID }]) => {
    if (UID === uid && isSameConnection(people.get(UIN)?.CID, CID) && people.remove(UIN)) follow();
  });
  root.$on("media_conf_broadcast", (_event, [{ UID, UIN, cmd = "" }]) => {
    const change = news[cmd];
    if (UID !== uid || !change) return;
    if (ovService.IM(UIN)) Object.assign(told, change);
    if (update(UIN, change)) follow();
  });
  root.$on("confUpdateUserInfo", (_event, [{ UIN, DisplayName }]) => {
    if (DisplayName && update(UIN, { DisplayName })) follow();
  });
  root.$on("webinar_state_changed", follow);
  // The place of the user was lost with the connection, and others have come and gone.
  root.$on("restoreMessage", () => void (place?.hidden === false && load()));
  // The server tells the others that somebody has come, but not himself.
  ovMediaSession.onChange((now) => {
    if (now?.phase === ovMediaSession.PHASE.ACTIVE && Number(now.id) === uid && place?.hidden === false) load();
  });
  setInterval(() => {
    const isInside = Number(ovMediaSession.current()?.id) === uid;
    if (place?.checkVisibility() && !isInside && ovConst.LoggedIn) askWhoIsThere(follow);
  }, pollInterval);

  return {
    show(element) {
      place = element;
      people.restart();
      load();
      draw();
    },
  };
}
