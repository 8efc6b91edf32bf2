import { html, type TemplateResult } from "lit";
import { live } from "lit/directives/live.js";
import { type Choice, selectField } from "./fields.ts";

/** Rows of a settings page, with the label on the left and the value on the right. Each change applies at once. */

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

/** A drop-down list. */
export function listField(choice: Choice): TemplateResult {
  return html`<div class="ov-setting"><span aria-hidden="true">${choice.label}</span>${selectField(choice)}</div>`;
}

export function radioField({ id, label, choices, value, choose }: Choice): TemplateResult {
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

/** A field for a whole number. A value outside the range is limited to it; other input is undone. */
export function countField(
  id: string,
  label: string,
  value: number,
  [min, max, step]: readonly [min: number, max: number, step: number],
  change: (value: number) => void,
): TemplateResult {
  const applyInput = ({ target }: Event) => {
    const input = target as HTMLInputElement;
    const typed = Math.round(input.valueAsNumber);
    const taken = Number.isNaN(typed) ? value : Math.min(Math.max(typed, min), max);
    input.value = String(taken);
    change(taken);
  };
  // The browser would change the number of a focused field with the wheel, unnoticed by a user who only scrolls on.
  const blur = ({ currentTarget }: Event) => (currentTarget as HTMLElement).blur();
  return html`<label id=${id} class="ov-setting">
    <span>${label}</span>
    <span class="ov-input ov-count">
      <input
        type="number"
        min=${min}
        max=${max}
        step=${step}
        .value=${String(value)}
        @change=${applyInput}
        @wheel=${blur}
      />
    </span>
  </label>`;
}
