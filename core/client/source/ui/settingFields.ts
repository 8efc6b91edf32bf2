import { html, type TemplateResult } from "lit";
import { live } from "lit/directives/live.js";
import { type Choice, selectField } from "./fields.ts";

/** Rows of a settings page: what it is on the left, its value on the right. Each change counts at once. */

export function switchField(id: string, label: string, isOn: boolean, change: (isOn: boolean) => void): TemplateResult {
  return html`<label id=${id} class="ov-setting">
    <span>${label}</span>
    <input
      type="checkbox"
      role="switch"
      class="ov-switch"
      .checked=${live(isOn)}
      @change=${({ target }: Event) => change((target as HTMLInputElement).checked)}
    />
  </label>`;
}

interface RadioChoice extends Choice {
  /** Only the choice that was made is seen. */
  folded?: boolean;
}

export function radioField({ folded = false, ...choice }: RadioChoice): TemplateResult {
  const { id, label, choices, value, choose } = choice;
  if (folded) return html`<div class="ov-setting"><span aria-hidden="true">${label}</span>${selectField(choice)}</div>`;
  return html`<fieldset id=${id} class="ov-setting ov-setting-tall">
    <legend>${label}</legend>
    ${choices.map(
      (option) => html`<label class="ov-radio">
        <input
          type="radio"
          name=${id}
          value=${option.value}
          .checked=${live(option.value === value)}
          @change=${() => choose(option.value)}
        />
        ${option.label}
      </label>`,
    )}
  </fieldset>`;
}

/** A whole number; what is no number, or leaves the range, does not count. */
export function countField(
  id: string,
  label: string,
  value: number,
  [least, most, step]: readonly [least: number, most: number, step: number],
  change: (value: number) => void,
): TemplateResult {
  const take = ({ target }: Event) => {
    const input = target as HTMLInputElement;
    const typed = Math.round(input.valueAsNumber);
    const taken = Number.isNaN(typed) ? value : Math.min(Math.max(typed, least), most);
    input.value = String(taken);
    change(taken);
  };
  // The browser would count with the wheel, unseen by whoever scrolls on after he has typed.
  const leave = ({ currentTarget }: Event) => (currentTarget as HTMLElement).blur();
  return html`<label id=${id} class="ov-setting">
    <span>${label}</span>
    <span class="ov-input ov-count">
      <input
        type="number"
        min=${least}
        max=${most}
        step=${step}
        .value=${live(String(value))}
        @change=${take}
        @wheel=${leave}
      />
    </span>
  </label>`;
}
