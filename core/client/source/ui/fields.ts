import { html, nothing, type TemplateResult } from "lit";
import { ifDefined } from "lit/directives/if-defined.js";
import { live } from "lit/directives/live.js";
import { type Content, icon } from "./elements.ts";
import { isTextKey } from "./userActivity.ts";

/**
 * Fields of the browser itself, for forms that must be there at once; their looks are in styles/fields.css, and are those
 * of the widget kit.
 */

interface Field {
  /** Of the field as a whole; the input in it has no id. */
  id: string;
  label: string;
  value: string;
  /** Why the text was refused. */
  refused?: string | undefined;
  /** The text can't be read until the user wants it to. */
  secret?: boolean;
  autocomplete?: string;
  /** Stands at the end of the input. */
  mark?: Content;
  change(value: string): void;
  key?(event: KeyboardEvent): void;
}

export function textField(field: Field): TemplateResult {
  const { id, label, refused, secret, mark = nothing } = field;
  return html`<div id=${id} class="ov-field" ?data-wrong=${refused !== undefined}>
    <label for="${id}-input">${label}</label>
    <div class="ov-input">
      <input
        id="${id}-input"
        type=${secret ? "password" : "text"}
        .value=${live(field.value)}
        autocomplete=${ifDefined(field.autocomplete)}
        spellcheck="false"
        aria-invalid=${refused !== undefined}
        aria-describedby="${id}-refused"
        @input=${(event: Event) => field.change((event.target as HTMLInputElement).value)}
        @keydown=${ifDefined(field.key)}
      />
      ${mark}${secret ? eye() : nothing}
    </div>
    <p id="${id}-refused" role="alert" ?hidden=${refused === undefined}>${icon("exclamation-triangle")} ${refused}</p>
  </div>`;
}

/** Shows the secret while it is pressed down, and hides it with the next click. Whoever looks at it goes on typing. */
function eye(): TemplateResult {
  const toggle = ({ currentTarget }: Event) => {
    const button = currentTarget as HTMLElement;
    const input = button.parentElement?.querySelector("input");
    if (!input) return;
    const isShown = input.type === "password";
    input.type = isShown ? "text" : "password";
    button.ariaPressed = String(isShown);
    button.firstElementChild?.classList.toggle("fa-eye-slash", isShown);
    input.focus();
  };
  return html`<button type="button" class="ov-eye" tabindex="-1" aria-hidden="true" @click=${toggle}>${icon("eye")}</button>`;
}

export interface Choice {
  id: string;
  label: string;
  choices: readonly { value: string; label: string; kind?: string }[];
  value: string;
  choose(value: string): void;
}

export function selectField({ id, label, choices, value, choose }: Choice): TemplateResult {
  const chosen = choices.find((choice) => choice.value === value);
  return html`<select
    id=${id}
    class="ov-select ${chosen?.kind ?? ""}"
    aria-label=${label}
    .value=${live(value)}
    @change=${(event: Event) => choose((event.target as HTMLSelectElement).value)}
    @pointerdown=${leave}
    @blur=${forget}
    @keydown=${press}
  >
    <button type="button">${chosen?.label}</button>
    ${choices.map(
      // The field has its value before it has any choices.
      (choice) => html`<option class=${choice.kind ?? ""} value=${choice.value} ?selected=${choice === chosen}>
        ${choice.label}
      </option>`,
    )}
  </select>`;
}

/** Where somebody was when he went to choose with the mouse. */
let left: Element | null = null;

function leave({ currentTarget }: Event): void {
  const { activeElement } = document;
  if (!(currentTarget as Element).contains(activeElement)) left = activeElement;
}

/** Whoever comes back with the keys means the choices, unless he comes from another window. */
function forget({ currentTarget, relatedTarget }: FocusEvent): void {
  if (document.activeElement !== currentTarget && !(relatedTarget instanceof HTMLOptionElement)) left = null;
}

/** The choices have the keys while they are open. Esc puts them away, and leaves the page as it is. */
function press(event: KeyboardEvent): void {
  const isOpen = event.target !== event.currentTarget;
  if (isOpen && event.key === "Escape") event.stopPropagation();
  if (event.key === "Shift") return;
  // After a choice with the mouse he writes on. Here each letter would choose something else.
  if (isOpen || !left || !(event.key === "Backspace" || isTextKey(event))) left = null;
  else {
    if (left.matches("input, textarea")) (left as HTMLElement).focus();
    if (document.activeElement === event.currentTarget) event.preventDefault();
  }
}

export function checkbox(
  id: string,
  label: string,
  checked: boolean,
  change: (checked: boolean) => void,
): TemplateResult {
  return html`<label id=${id} class="ov-check">
    <input type="checkbox" .checked=${live(checked)} @change=${(event: Event) => change((event.target as HTMLInputElement).checked)} />
    ${label}
  </label>`;
}

/** Two or three sides of one form. */
export function tabs(labels: readonly string[], chosen: number, choose: (index: number) => void): TemplateResult {
  const step = (event: KeyboardEvent) => {
    const by = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    if (!by) return;
    const next = (chosen + by + labels.length) % labels.length;
    (event.currentTarget as Element).querySelectorAll("button")[next]?.focus();
    choose(next);
  };
  return html`<div class="ov-tabs" role="tablist" @keydown=${step}>
    ${labels.map(
      (label, index) => html`<button
        type="button"
        role="tab"
        aria-selected=${index === chosen}
        tabindex=${index === chosen ? 0 : -1}
        @click=${() => choose(index)}
      >
        ${label}
      </button>`,
    )}
  </div>`;
}
