import "@vaadin/date-picker";
import type { DatePicker } from "@vaadin/date-picker";
import { html, type TemplateResult } from "lit";
import { live } from "lit/directives/live.js";
import { ovService } from "../../modules/ovtools/ovService/ovServices.ts";

/** A field for a date and a time in the future, such as the end of a notice. */
export function dateTimeField(id: string, label: string, moment: Date, change: (moment: Date) => void): TemplateResult {
  const at = (day: string, time: string) => {
    const [year = 0, month = 1, date = 1] = day.split("-").map(Number);
    const [hour = 0, minute = 0] = time.split(":").map(Number);
    return new Date(year, month - 1, date, hour, minute);
  };
  // A plain text input: the browser's time field follows the language of the system, not that of the client.
  const setTime = (input: HTMLInputElement) => {
    const [, hour = "", minute = "00"] = /^\s*(\d{1,2})(?:\D?(\d\d))?\s*$/.exec(input.value) ?? [];
    const isTime = hour !== "" && Number(hour) < 24 && Number(minute) < 60;
    input.value = isTime ? `${hour.padStart(2, "0")}:${minute}` : time;
    const chosen = at(day, input.value);
    // A time that has already passed today means tomorrow.
    if (chosen.getTime() <= Date.now()) chosen.setDate(chosen.getDate() + 1);
    change(chosen);
  };
  const day = ovService.formatDate(moment, "yyyy-mm-dd");
  const time = ovService.formatDate(moment, "hh:nn");
  return html`<div id=${id} class="ov-moment">
    <span>${label}</span>
    <vaadin-date-picker
      accessible-name=${label}
      auto-open-disabled
      .i18n=${ovService.datePickerTexts()}
      .min=${ovService.formatDate(new Date(), "yyyy-mm-dd")}
      .value=${live(day)}
      @change=${({ target }: Event) => {
        const picker = target as DatePicker;
        if (picker.value) change(at(picker.value, time));
        else restoreDate(picker, day);
      }}
    ></vaadin-date-picker>
    <span class="ov-input">
      <input
        inputmode="numeric"
        maxlength="5"
        aria-label=${label}
        .value=${time}
        @change=${({ target }: Event) => setTime(target as HTMLInputElement)}
      />
    </span>
  </div>`;
}

/**
 * Puts the valid date back after the user has typed an invalid one. Deferred, since the picker is still handling its
 * change.
 */
export function restoreDate(picker: DatePicker, day: string): void {
  setTimeout(() => {
    picker.value = day;
  });
}

/**
 * Returns the chosen moment if it is still to come. Otherwise the next time that it is `hour`:`minute`, since a client
 * may run for weeks.
 */
export function ensureFuture(moment: Date | undefined, hour: number, minute: number): Date {
  if (moment && moment.getTime() > Date.now()) return moment;
  const end = new Date();
  end.setHours(hour, minute, 0, 0);
  if (end.getTime() <= Date.now()) end.setDate(end.getDate() + 1);
  return end;
}
