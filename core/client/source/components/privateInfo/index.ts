import { html, nothing, render, type TemplateResult } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { pictureAddress } from "../../../modules/ovtools/other/pictureData.ts";
import { wireDate } from "../../../modules/ovtools/ovService/base/dates.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { ActiveWindow, UserProfile } from "../../service/ovDialogsList/records.ts";
import type { UserOptions } from "../../service/ovUsersCustomOptions.ts";
import { sendReliably } from "../../service/reliableSend.ts";
import type { View } from "../../service/views.ts";
import { type Content, icon } from "../../ui/elements.ts";
import { tabs } from "../../ui/fields.ts";
import { nameWithoutMark, personPicture } from "../../ui/person.ts";
import { scheduleDraw, scheduleIdleDraw } from "../../ui/scheduleDraw.ts";
import { switchField } from "../../ui/settingFields.ts";
import { text } from "../../ui/texts.ts";
import { canOpenProfile } from "../main/userActions.ts";
import { signOf, valueOfFact } from "./facts.ts";
import { redirectPartner } from "./redirect.ts";

interface Card {
  uin: number;
  /** Undefined until the profile has loaded. */
  profile?: UserProfile;
  /** Whether the user ignores private messages from this person. */
  isIgnored: boolean;
  /** By how many milliseconds the person's clock is ahead: they may be in another time zone. */
  ahead?: number;
  active?: ActiveWindow;
}

const { RS } = CMD;
const typingMs = 4000;
const minute = 60_000;
/** Seconds until the user can send another signal, which is loud. */
const signalIntervalSeconds = 60;
/** A signal that couldn't be sent within this time is dropped, as it would only startle the recipient. */
const maxSignalDelayMs = 3 * minute;
const hidden: ReadonlySet<string> = new Set(["DISPLAYNAME", "SEX", "UIN"]);

/** The partner of the open dialog: their profile, and actions for them. */
export function createView(root: RootScope): View<"PrivateInfo"> {
  let container: HTMLElement | undefined;
  let card: Card | undefined;
  let tab = 1;
  let typingTimer: ReturnType<typeof setTimeout> | undefined;
  /** Seconds until the next signal may be sent. */
  let secondsToSignal = 0;

  const draw = scheduleDraw(() => container?.hidden === false && card && render(view(card), container));
  const stateOf = (uin: number) => root.$broadcast("getUserState", [uin]) ?? ovConst.states.offline;
  const isShown = (uin: number) => container?.hidden === false && card?.uin === uin;

  function open(uin: number): void {
    const shown: Card = { uin, isIgnored: false };
    card = shown;
    clearTimeout(typingTimer);
    typingTimer = undefined;
    draw();
    load(shown);
    root.$broadcast("getUserIgnoreInfo", [
      uin,
      (ignored) => {
        // The second flag stands for private dialogs.
        shown.isIgnored = ignored?.Ignores[1] === "1";
        draw();
      },
    ]);
    if (stateOf(uin) === ovConst.states.offline) return;
    root.SendCMDToServer([
      CMD.cs_get_remote_uin_current_time,
      ovConst.SessionID,
      uin,
      // For a person who has just gone offline no answer comes, and the next person's answer arrives here. If it doesn't
      // name that person, no later card may show it.
      ({ UIN, DateTime }) => {
        const answered = UIN === undefined ? shown : card;
        if (DateTime && answered?.uin === (UIN ?? uin))
          answered.ahead = wireDate(DateTime, false).getTime() - Date.now();
        draw();
      },
    ]);
  }

  /** Loads the profile. When it arrives, another card may be open. */
  function load(shown: Card): void {
    const { uin } = shown;
    let change: number | undefined;
    root.$broadcast("getQuickUserInfo", [
      uin,
      (dialog) => {
        change = dialog?.ChangeID;
      },
    ]);
    root.$broadcast("getUserProfile", [
      uin,
      change,
      (profile) => {
        shown.profile = profile;
        if (card !== shown) return;
        draw();
        root.$broadcast("getActiveProcess", [uin]);
      },
    ]);
  }

  function sendSignal(uin: number): void {
    if (secondsToSignal) return;
    const signal = { UIN: uin, Msg: "", MsgType: CMD.msgType.BEEP };
    const pressed = Date.now();
    sendReliably(root, () => {
      // The wall clock also counts the time that the computer was asleep. It may have been set back, hence `Math.abs`.
      if (Math.abs(Date.now() - pressed) > maxSignalDelayMs) return;
      root.SendCMDToServer([CMD.cs_private_msg, ovConst.SessionID, JSON.stringify(signal)]);
    });
    secondsToSignal = signalIntervalSeconds;
    const countdown = setInterval(() => {
      secondsToSignal--;
      if (!secondsToSignal) clearInterval(countdown);
      draw();
    }, 1000);
    draw();
  }

  function setOption(uin: number, name: keyof UserOptions, value: boolean): void {
    if (name === "notifyOnline") {
      sendReliably(root, () => root.SendCMDToServer([CMD.cs_set_user_online_notify, ovConst.SessionID, uin, value]));
    }
    root.customUserOptions.setUserOption(uin, name, value);
    draw();
  }

  function view(shown: Card): TemplateResult {
    const { uin, profile } = shown;
    const isGuest = Boolean(ovConst.UserInfo.hasInvite);
    const name = nameWithoutMark(String(profile?.DISPLAYNAME ?? root.getDisplayName(uin)).trim());
    const state = stateOf(uin);
    const photo = profile?.Photo?.CRC32 ? pictureAddress(profile.Photo.Foto) : "";
    return html`<div class="ov-panel ov-person">
      <header>
        ${photo ? html`<img src=${photo} alt="" />` : personPicture(uin, name, state, "large")}
        <button
          type="button"
          class="ov-person-name"
          ?disabled=${!canOpenProfile(root)}
          @click=${() => root.userActions.openUserProfile(uin)}
        >
          ${icon({ 1: "male", 2: "female" }[Number(profile?.SEX)] ?? "user-o")} ${name}
        </button>
        <span class="ov-person-state">
          ${typingTimer ? html`${icon("pencil")} ${text("person.typing")}` : ovService.getMyStatusTxt(state)}
        </span>
      </header>
      ${
        isGuest
          ? nothing
          : tabs([text("person.actions"), text("person.facts")], tab, (next) => {
              tab = next;
              draw();
            })
      }
      ${tab || isGuest ? information(shown) : actions(shown)}
    </div>`;
  }

  function information({ uin, profile, isIgnored, ahead, active }: Card): TemplateResult {
    const fact = (name: string, value: Content) => {
      const sign = signOf(name);
      return html`<li title=${sign.label}>${icon(`${sign.icon} fa-fw`)}<span class="ov-hidden">${sign.label}: </span><span>${value}</span></li>`;
    };
    const wanted = ovConst.ClientSettings.AdditionalPrivateInfoFields.split(",").map((name) => name.trim());
    const facts = wanted.flatMap((name) => {
      const value = hidden.has(name) ? "" : valueOfFact(name, profile?.[name]);
      return value ? fact(name, value) : [];
    });
    const time = ahead !== undefined && ovService.formatDate(new Date(Date.now() + ahead), "hh:nn:ss");
    const app = active?.AppName.includes(".") ? active.AppName.replace(/\.[^.]*$/, "") : "";
    return html`<ul class="ov-facts">
      ${fact("UIN", uin)} ${profile ? facts : nothing} ${isIgnored ? fact("IGNORE", text("person.ignored")) : nothing}
      ${time ? html`<li id="userCurrentTime-${uin}" title=${text("person.time")}>${icon("clock-o fa-fw")}<span>${time}</span></li>` : nothing}
      ${
        ovService.checkRights(RS.QAllowViewRemoteUserActiveProcess)
          ? html`<li id="userActiveProcess-${uin}" title=${text("person.activeWindow")}>
              <button
                type="button"
                title=${text("refresh")}
                aria-label=${text("refresh")}
                @click=${({ currentTarget }: Event) => {
                  const sign = (currentTarget as Element).firstElementChild;
                  if (sign) root.userActions.refreshUserProcess(sign);
                }}
              >
                ${icon("refresh fa-fw")}
              </button>
              <span>${app ? html`<b>${app}</b>: ` : nothing}${active?.Caption || (app ? "" : text("person.activeWindow"))}</span>
            </li>`
          : nothing
      }
      ${
        ovService.checkRights(RS.QAllowViewUserGeoPosition)
          ? html`<li>
              ${icon("map-marker fa-fw")}<button type="button" class="ov-link" @click=${() => root.userActions.showUserGeolocation()}>
                ${text("map.locate")}
              </button>
            </li>`
          : nothing
      }
    </ul>`;
  }

  function actions({ uin }: Card): TemplateResult {
    const { autoReceive = false, notifyOnline = false } = root.customUserOptions.getUser(uin);
    const button = (id: string, sign: string, label: string, run: () => void, isDisabled = false) =>
      html`<button type="button" id=${id} class="ov-item" ?disabled=${isDisabled} @click=${run}>
        ${icon(`${sign} fa-fw`)}<span class="ov-cut">${label}</span>
      </button>`;
    const may = (right: number, entry: () => Content) => (ovService.checkRights(right) ? entry() : nothing);
    return html`<div class="ov-person-actions">
      ${may(RS.QFilesSend, () =>
        button("btnSendFiles", "files-o", text("files.send"), () => void root.$broadcast("sendFilesToUser", [uin])),
      )}
      ${may(RS.QAllowRedirectDialogs, () =>
        button("btnRedirect", "random", text("person.redirect"), () => redirectPartner(root, uin)),
      )}
      ${may(RS.QEnableWakeUpBeep, () => {
        const label = `${text("person.signal")}${secondsToSignal ? ` (${secondsToSignal})` : ""}`;
        return button("btnSendSignal", "bell-o", label, () => sendSignal(uin), secondsToSignal > 0);
      })}
      ${switchField("autoReceive", text("files.autoAccept"), autoReceive, (on) => setOption(uin, "autoReceive", on))}
      ${switchField("notifyOnline", text("person.notifyOnline"), notifyOnline, (on) => setOption(uin, "notifyOnline", on))}
      <span class="ov-space"></span>
      ${button("btnCloseDialog", "sign-out", text("dialogs.close"), () => void root.$broadcast("removeDialogFromList", [uin]))}
    </div>`;
  }

  root.$on("changeStateForUser", (_event, [uin]) => isShown(uin) && draw());
  root.$on("allUsersOnlineStatusesChanged", draw);
  root.$on("updateUserActiveProcess", (_event, [uin, active]) => {
    if (!card || card.uin !== uin) return;
    card.active = active;
    draw();
  });
  root.$on("onTypingNotify", (_event, [{ UIN, UID }]) => {
    if (UID || !isShown(Number(UIN)) || typingTimer) return;
    typingTimer = setTimeout(() => {
      typingTimer = undefined;
      draw();
    }, typingMs);
    draw();
  });
  // Keeps the person's local time up to date.
  setInterval(draw, minute);
  /** Called when the person has changed their profile, or when the user has chosen other fields. */
  const reload = () => card && container?.hidden === false && load(card);
  // Throttled, as each reload takes several requests and a person can change their profile at any rate.
  const throttledReload = scheduleIdleDraw(reload);
  root.$on("profileChanged", (_event, [uin]) => isShown(uin) && throttledReload());
  root.$on("refreshInfoFields", () => void reload());
  root.registerRightsCheck("setRightsPrivateInfo", draw);

  return {
    show(element) {
      container = element;
      const uin = Number(root.GetChatID());
      if (root.GetChatType() !== "UIN") return;
      if (card?.uin === uin) draw();
      else open(uin);
    },
    hide() {
      card = undefined;
    },
  };
}
