import { html, nothing, type TemplateResult } from "lit";
import { ifDefined } from "lit/directives/if-defined.js";
import { live } from "lit/directives/live.js";
import { type Content, icon } from "./elements.ts";
import { isTextKey } from "./userActivity.ts";

/**
 * Native form fields, for forms that must be there before the widget kit is loaded. styles/fields.css gives them the
 * look of the kit.
 */

interface Field {
  /** The id of the whole field; its input has the same with "-input" at the end. */
  id: string;
  label: string;
  value: string;
  /** Why the value was refused. */
  refused?: string | undefined;
  /** Hides the text like a password; a button shows it. */
  secret?: boolean;
  /** Shown at the end of the input. */
  mark?: Content;
  change(value: string): void;
  key?(event: KeyboardEvent): void;
}

/**
 * A field for a text or a secret. Without autocomplete="off", Chromium would store the text on the disk, even that of a
 * password that is shown.
 */
export function textField(field: Field): TemplateResult {
  const { id, label, refused, secret, mark = nothing } = field;
  return html`<div id=${id} class="ov-field" ?data-wrong=${refused !== undefined}>
    <label for="${id}-input">${label}</label>
    <div class="ov-input">
      <input
        id="${id}-input"
        type=${secret ? "password" : "text"}
        .value=${live(field.value)}
        autocomplete="off"
        spellcheck="false"
        aria-invalid=${refused !== undefined}
        aria-describedby="${id}-refused"
        @input=${(event: Event) => field.change((event.target as HTMLInputElement).value)}
        @keydown=${ifDefined(field.key)}
      />
      ${mark}${secret ? revealButton() : nothing}
    </div>
    <p id="${id}-refused" role="alert" ?hidden=${refused === undefined}>${icon("exclamation-triangle")} ${refused}</p>
  </div>`;
}

/** The button that shows and hides the secret. The focus stays in the input, so that the user can go on typing. */
function revealButton(): TemplateResult {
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
    @pointerdown=${rememberFocus}
    @blur=${forgetFocus}
    @keydown=${handleKey}
  >
    <button type="button">${chosen?.label}</button>
    ${choices.map(
      // `selected` is needed as well: the select gets its value before it has any options.
      (choice) => html`<option class=${choice.kind ?? ""} value=${choice.value} ?selected=${choice === chosen}>
        ${choice.label}
      </option>`,
    )}
  </select>`;
}

/** The element that had the focus when the user clicked the select. */
let focusedBefore: Element | null = null;

function rememberFocus({ currentTarget }: Event): void {
  const { activeElement } = document;
  if (!(currentTarget as Element).contains(activeElement)) focusedBefore = activeElement;
}

/**
 * Clears `focusedBefore` when the focus moves on in the page: a user who returns with Tab means the select. Switching
 * to another window and back keeps it.
 */
function forgetFocus({ currentTarget, relatedTarget }: FocusEvent): void {
  if (document.activeElement !== currentTarget && !(relatedTarget instanceof HTMLOptionElement)) focusedBefore = null;
}

/** Handles the keys of the select. While its list is open, Esc only closes that. */
function handleKey(event: KeyboardEvent): void {
  const isOpen = event.target !== event.currentTarget;
  if (isOpen && event.key === "Escape") event.stopPropagation();
  if (event.key === "Shift") return;
  // After choosing with the mouse, the user continues typing in the previous field. If the select kept the focus, each
  // keystroke would choose another option.
  if (isOpen || !focusedBefore || !(event.key === "Backspace" || isTextKey(event))) focusedBefore = null;
  else {
    if (focusedBefore.matches("input, textarea")) (focusedBefore as HTMLElement).focus();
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

/** A row of tabs, for the two or three parts of a form. */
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
