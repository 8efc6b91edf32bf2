import { html, type TemplateResult } from "lit";
import { live } from "lit/directives/live.js";
import { mergeSettings } from "../../../modules/controllers/hostSettings.ts";
import { lazyLoad } from "../../../modules/ovtools/other/lazy.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { ClientSettings } from "../../service/clientSettings.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { View } from "../../service/views.ts";
import { drawFramePage } from "../../ui/framePage.ts";
import { countField, listField, radioField, switchField } from "../../ui/settingFields.ts";
import { text } from "../../ui/texts.ts";
import { type ChoiceItem, type Item, sections } from "./items.ts";

type Key = keyof ClientSettings;

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** Called when the user has chosen other profile fields for people's cards. */
    refreshInfoFields(): void;
  }
}

/** Debounces saving while the user types. */
const saveDelayMs = 500;

/** The settings. Each change is applied and saved at once, without a confirmation. */
export function createView(root: RootScope): View<"Settings"> {
  let container: HTMLElement | undefined;
  let saveTimer: ReturnType<typeof setTimeout> | undefined;
  const settings: Record<string, unknown> = ovConst.ClientSettings;
  const testBlur = lazyLoad(async () => (await import("./blurTest.ts")).openBlurTest);
  /** Aborted when the view is hidden. */
  let shown = new AbortController();
  /** The last saved selection of profile fields for people's cards. */
  let facts = ovConst.ClientSettings.AdditionalPrivateInfoFields;

  const draw = () => {
    if (container?.hidden !== false) return;
    drawFramePage(container, {
      title: text("settings.title"),
      close: () => root.leavePage(),
      body: html`${sections.map(
        ({ title, items }) => html`<section class="ov-card">
          <h3>${text(title)}</h3>
          ${items.map(drawItem)}
        </section>`,
      )}`,
    });
  };

  function change(key: Key, value: string | number | boolean): void {
    if (isSame(settings[key], value)) return;
    settings[key] = value;
    save();
    draw();
  }

  function save(): void {
    clearTimeout(saveTimer);
    saveTimer = undefined;
    root.$broadcast("saveClientSettings");
    const { AdditionalPrivateInfoFields: wanted } = ovConst.ClientSettings;
    if (wanted === facts) return;
    facts = wanted;
    root.$broadcast("invalidateProfilesFields");
    root.$broadcast("refreshInfoFields");
  }

  /** Applies typed text at once, and saves it after a delay. */
  function type(key: Key, value: string): void {
    if (isSame(settings[key], value)) return;
    settings[key] = value;
    clearTimeout(saveTimer);
    saveTimer = setTimeout(save, saveDelayMs);
  }

  function drawItem(item: Item): TemplateResult {
    switch (item.kind) {
      case "folded":
        return html`<details class="ov-folded">
          <summary>${text(item.label)}</summary>
          ${item.items.map(drawItem)}
        </details>`;
      case "button":
        return html`<vaadin-button id=${item.id} @click=${() => testBlur((open) => open(shown.signal))}>
          ${text(item.label)}
        </vaadin-button>`;
      case "switch":
        return switchField(idOf(item.key), text(item.label), isOn(settings[item.key]), (on) => change(item.key, on));
      case "count":
        return countField(idOf(item.key), text(item.label), Number(settings[item.key]) || 0, item.range, (value) =>
          change(item.key, value),
        );
      case "text":
        return html`<label id=${idOf(item.key)} class="ov-setting ov-setting-tall">
          <span>${text(item.label)}</span>
          <span class="ov-input">
            <input
              .value=${live(String(settings[item.key] ?? ""))}
              spellcheck="false"
              @input=${({ target }: Event) => type(item.key, (target as HTMLInputElement).value)}
            />
          </span>
        </label>`;
      default:
        return choices(item);
    }
  }

  function choices({ kind, key, label, choices }: ChoiceItem): TemplateResult {
    const shown = choices.map(([value, label]) => ({
      value: String(value),
      label: typeof label === "string" ? text(label) : label(),
    }));
    const chosen = shown.find(({ value }) => isSame(settings[key], value))?.value ?? "";
    const choose = (value: string) => change(key, choices.find(([other]) => String(other) === value)?.[0] ?? value);
    const field = kind === "list" ? listField : radioField;
    return field({ id: idOf(key), label: text(label), choices: shown, value: chosen, choose });
  }

  return {
    show(element) {
      container = element;
      shown = new AbortController();
      draw();
    },
    hide() {
      shown.abort();
      if (saveTimer) save();
      root.$broadcast("setClientTitle");
    },
    events: {
      /**
       * Applies settings that an administrator has sent to all users, except for the server of the next login: its
       * number belongs to the administrator's own list.
       */
      changeUserProfile({ ServID: _, ...pushed }) {
        // By this checksum, the next login knows that these settings have been applied, and keeps what the user changes
        // later.
        mergeSettings({ CRC32: ovConst.settingsCRC32, ...pushed });
        save();
        draw();
      },
    },
  };
}

const idOf = (key: Key) => `rcitm_${key}`;

const isOn = (value: unknown) => value === true || Number(value) === 1;

/** Whether two values are the same setting, which may be stored as a number, a string or a boolean. */
function isSame(stored: unknown, value: unknown): boolean {
  const plain = (one: unknown) => String(typeof one === "boolean" ? Number(one) : (one ?? ""));
  return plain(stored) === plain(value);
}
