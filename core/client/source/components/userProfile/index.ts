import "@vaadin/date-picker";
import type { DatePicker } from "@vaadin/date-picker";
import { html, nothing, type TemplateResult } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { AnswerCallback } from "../../../modules/ovtools/other/commands.ts";
import { name as shortName } from "../../../modules/ovtools/other/fields.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { PersistedRecord } from "../../service/persistedText.ts";
import { sendReliably } from "../../service/reliableSend.ts";
import type { ServerMessages } from "../../service/serverMessages/index.ts";
import type { View } from "../../service/views.ts";
import { restoreDate } from "../../ui/dateTimeField.ts";
import { type Content, loadingState } from "../../ui/elements.ts";
import { drawFramePage } from "../../ui/framePage.ts";
import { toast } from "../../ui/overlays.ts";
import { listField } from "../../ui/settingFields.ts";
import { text } from "../../ui/texts.ts";
import { changePassword } from "./changePassword.ts";
import { accountFields, companyFields, labelOf, type ProfileField, personalFields } from "./fields.ts";
import { profilePicture } from "./profilePicture.ts";

type Profile = ServerMessages[typeof CMD.sc_get_uin_info];
type Computers = ServerMessages[typeof CMD.sc_user_computer_info]["Data"];

interface Shown {
  profile: Profile;
  name: string;
  isEditable: boolean;
  computers: Computers;
  /** Incremented with each change, and 0 when all are saved. */
  changes: number;
  /** New values of the changed fields. */
  typed: Record<string, string>;
}

const { RS } = CMD;
/** Characters that separate fields in the server's protocol, and can't be part of a value. */
const separators = new Set([ovConst.terminator, ovConst.terminator2, ovConst.terminator3, ovConst.newLine, "\r", "\n"]);

/** The profile of a user. Users can change their own. */
export function createView(root: RootScope): View<"UserProfile"> {
  let container: HTMLElement | undefined;
  /** Callback of the request for the shown profile. */
  let pendingRequest: (AnswerCallback<Profile> & { uin: number }) | undefined;
  let shown: Shown | undefined;
  /** Called when the server confirms the latest changes. It may not confirm the second click of a double-click. */
  let saved: (() => void) | undefined;
  /** Changes that the server hasn't confirmed yet. If they got lost, the page restores them. */
  const unconfirmed = new PersistedRecord<Shown["typed"]>(root, "UserProfile");
  /**
   * Whether unconfirmed changes were restored. They are discarded when the user leaves the page, like all unsaved
   * changes.
   */
  let isRestored = false;
  const picture = profilePicture(root, draw);

  function load(uin: number): void {
    forget();
    draw();
    pendingRequest = Object.assign((profile: Profile) => open(uin, profile), { uin });
    root.SendCMDToServer([CMD.cs_get_uin_info, ovConst.SessionID, uin, pendingRequest]);
  }

  /** Clears the page, and ignores an answer that is still pending. */
  function forget(): void {
    if (pendingRequest) pendingRequest.cancelled = true;
    pendingRequest = undefined;
    shown = undefined;
    picture.hide();
  }

  function open(uin: number, profile: Profile): void {
    const isOwn = ovService.IM(uin);
    const page: Shown = {
      profile,
      name: shortName(profile.DisplayNick) || (isOwn ? ovConst.UserInfo.Nick : shortName(profile.Nick)),
      isEditable: isOwn && ovService.checkRights(RS.QUserDetailsChange),
      computers: [],
      changes: 0,
      typed: {},
    };
    shown = page;
    draw();
    if (page.isEditable) void unconfirmed.load().then(() => restoreChanges(page));
    picture.show(uin);
    if (isOwn) return;
    root.SendCMDToServer([
      CMD.cs_get_user_computer_info,
      ovConst.SessionID,
      uin,
      ({ Data }) => {
        page.computers = Data;
        draw();
      },
    ]);
  }

  function restoreChanges(page: Shown): void {
    if (!unconfirmed.value) return;
    const sent = Object.entries(unconfirmed.value);
    // Where the server has the new value, only its answer was lost.
    const lost = sent.filter(([name, value]) => toText(page.profile[name]) !== value);
    if (!lost.length) {
      unconfirmed.forget();
      return;
    }
    isRestored = true;
    page.typed = { ...Object.fromEntries(lost), ...page.typed };
    page.changes++;
    draw();
  }

  function change(name: string, typed: string): void {
    if (!shown) return;
    shown.typed[name] = typed;
    shown.changes++;
    draw();
  }

  function save(): void {
    if (!shown) return;
    const page = shown;
    const { changes, typed } = page;
    // Not while the user types: that would take the space from between two words.
    for (const [name, value] of Object.entries(typed)) typed[name] = withoutSeparators(value);
    // A user can't remove their name.
    if (!typed.Nick) delete typed.Nick;
    const profile: Profile = { ...page.profile, ...typed };
    const Birthday = toText(profile.Birthday);
    const record = Birthday ? { ...profile, Birthday: ovService.toNormalDate(Birthday) } : profile;
    saved = () => {
      saved = undefined;
      page.profile = record;
      // What the user has typed since then is still unsaved.
      if (page.changes === changes) {
        page.changes = 0;
        page.typed = {};
      }
      unconfirmed.forget();
      toast(text("profile.saved"));
      draw();
    };
    isRestored = false;
    unconfirmed.keepAtOnce(page.typed);
    const json = JSON.stringify(record);
    sendReliably(root, () => root.SendCMDToServer([CMD.cs_set_uin_info, ovConst.SessionID, json, () => saved?.()]));
  }

  function draw(): void {
    if (container?.hidden !== false) return;
    const saveButton = html`<button type="button" id="saveProfile" class="ov-primary" data-unsaved @click=${save}>${text("save")}</button>`;
    drawFramePage(container, {
      title: shown?.name ?? text("person.profile"),
      tools: shown?.changes ? saveButton : nothing,
      close: () => root.leavePage(),
      body: shown ? content(shown) : loadingState(),
    });
  }

  function content(page: Shown): TemplateResult {
    const { isEditable, computers } = page;
    const profile: Profile = { ...page.profile, ...page.typed };
    const fields = (list: readonly ProfileField[]) => list.map((field) => row(field, profile, isEditable));
    const passwordButton = html`<button
      type="button"
      id="changePassword"
      class="ov-plain"
      ?disabled=${!ovService.checkRights(RS.QAllowChangeAccountPassword)}
      @click=${() => changePassword(root)}
    >
      ${text("profile.changePassword")}
    </button>`;
    return html`<section class="ov-card ov-profile-head">
        <div class="ov-profile-fields">${fields(accountFields)}</div>
        ${picture.draw(isEditable, passwordButton)}
      </section>
      <section class="ov-card">
        <h3>${text("profile.companyFacts")}</h3>
        ${fields(companyFields)}
      </section>
      ${group(text("profile.personalFacts"), fields(personalFields))}
      ${computers.map((computer) => html`<pre class="ov-card ov-computer">${facts.map((name) => fact(name, computer[name]))}</pre>`)}`;
  }

  function row(field: ProfileField, profile: Profile, isEditable: boolean): Content {
    const { name, choices, isDate, fixed, always } = field;
    const stored = toText(profile[name]);
    const value = isDate ? ovService.birthday(stored) : stored;
    const label = labelOf(field);
    if (!isEditable || fixed) {
      const isEmpty = value === "" || value === "0";
      if (isEmpty && (!always || fixed)) return nothing;
      const shownValue = choices?.().find(({ id }) => id === value)?.value ?? value;
      return html`<div id="up${name}" class="ov-setting"><span>${label}</span><span class="ov-value">${shortName(shownValue) || "—"}</span></div>`;
    }
    const id = `up${name}`;
    if (choices) {
      const all = choices().map(({ id, value }) => ({ value: id, label: value }));
      const listed = all.some((choice) => choice.value === value) ? all : [{ value: "", label: "" }, ...all];
      const chosen = listed.some((choice) => choice.value === value) ? value : "";
      return listField({ id, label, choices: listed, value: chosen, choose: (chosen) => change(name, chosen) });
    }
    if (isDate) {
      const day = ovService.formatDate(value, "yyyy-mm-dd");
      return html`<div class="ov-setting">
        <span aria-hidden="true">${label}</span>
        <vaadin-date-picker
          id=${id}
          accessible-name=${label}
          placeholder=${text("profile.placeholder")}
          auto-open-disabled
          .i18n=${ovService.datePickerTexts(true)}
          .value=${day}
          @change=${({ target }: Event) => {
            const picker = target as DatePicker;
            if (picker.invalid) restoreDate(picker, day);
            else change(name, ovService.formatDate(picker.value.split("-").reverse().join("."), "dd.mm.yyyy"));
          }}
        ></vaadin-date-picker>
      </div>`;
    }
    return html`<label id=${id} class="ov-setting">
      <span>${label}</span>
      <span class="ov-input">
        <input
          .value=${value}
          placeholder=${text("profile.placeholder")}
          spellcheck="false"
          @input=${({ target }: Event) => change(name, (target as HTMLInputElement).value)}
          @keydown=${({ key, repeat, isComposing }: KeyboardEvent) => {
            if (key === "Enter" && !repeat && !isComposing && shown?.changes) save();
          }}
        />
      </span>
    </label>`;
  }

  root.registerRightsCheck("setRightsUserProfile", draw);

  // The server has no profiles of former colleagues.
  root.$on("serverRefused", () => {
    if (container?.hidden === false && !shown) root.leavePage();
  });

  // Saving sends the whole profile, so changes from the user's other computers have to be loaded first.
  root.$on("setAllUsersInfo", (_event, [users]) => {
    const page = shown;
    if (!page?.isEditable || !users.some(({ UIN }) => ovService.IM(UIN))) return;
    const { UIN } = ovConst.UserInfo;
    const onProfile = (profile: Profile) => {
      if (page !== shown) return;
      page.profile = profile;
      page.name = ovConst.UserInfo.Nick;
      draw();
    };
    root.SendCMDToServer([CMD.cs_get_uin_info, ovConst.SessionID, UIN, Object.assign(onProfile, { uin: UIN })]);
  });

  return {
    show(element, uin) {
      container = element;
      load(Number(uin) || ovConst.UserInfo.UIN);
    },
    hide() {
      if (isRestored) unconfirmed.forget();
      isRestored = false;
      forget();
    },
  };
}

const withoutSeparators = (value: string) =>
  [...value]
    .filter((sign) => !separators.has(sign))
    .join("")
    .trim();

const toText = (value: unknown) => (typeof value === "string" || typeof value === "number" ? String(value) : "");

function group(title: string, fields: readonly Content[]): Content {
  if (fields.every((field) => field === nothing)) return nothing;
  return html`<section class="ov-card">
    <h3>${title}</h3>
    ${fields}
  </section>`;
}

const facts = ["Client", "MAC", "CID", "NetName", "Reflink", "IP", "UserAgent", "HardwareID"] as const;

function fact(name: (typeof facts)[number], value: string): TemplateResult {
  const locationPage = ovConst.ClientSettings.IpLocationPage;
  const hasLink = name === "IP" && value !== "" && /^https?:/i.test(locationPage);
  const content = hasLink
    ? html`<a href=${locationPage + encodeURIComponent(value)} target="_blank">${value}</a>`
    : value;
  return html`${name.padEnd(10)}: ${content}${"\n"}`;
}
