/** The field that filters a list: it stands above nearly every list of the window. */
import "@vaadin/text-field";
import { html, render } from "lit";
import { icon } from "../../../source/ui/elements.ts";
import { searchKey } from "../../../source/ui/searchKey.ts";
import { ovService, registerOvServiceModule } from "./ovServices.ts";

declare module "./ovServices.ts" {
  interface OvService {
    FilterFiled: typeof FilterFiled;
  }
}

interface FilterOptions {
  /** Shows the items whose `searchKey` contains that of the typed text. An empty one shows all. */
  filter: (text: string) => void;
  id?: string;
  placeholder?: string;
  /** By key code, for the keys that act on the list while the field has the focus; true keeps the key from the field. */
  keyEvents?: Record<number, () => unknown>;
  /** Gets what was typed, in its own case. */
  OnEnterText?: (text: string) => void;
  onClear?: () => void;
  noClearBtn?: boolean;
}

interface FilterField {
  element: HTMLElement;
  clearFilter(): void;
}

const typingPause = 500;

function FilterFiled(options: FilterOptions): FilterField {
  const field = document.createElement("vaadin-text-field");
  if (options.id) field.id = options.id;
  field.className = "ov-filter";
  field.placeholder = options.placeholder ?? ovService.Lang(48);
  field.accessibleName = field.placeholder;
  field.clearButtonVisible = !options.noClearBtn;
  const sign = document.createElement("span");
  sign.slot = "prefix";
  render(html`${icon("search")}`, sign);
  field.append(sign);

  let filtered = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const apply = () => {
    clearTimeout(timer);
    timer = undefined;
    const text = field.value.trim();
    if (text) options.filter(searchKey(text));
    else if (filtered) showAll();
    filtered = text !== "";
    options.OnEnterText?.(text);
  };
  const showAll = () => {
    options.filter("");
    options.onClear?.();
  };
  const clearFilter = () => {
    clearTimeout(timer);
    field.value = "";
    if (filtered) showAll();
    filtered = false;
  };

  field.addEventListener("input", () => {
    clearTimeout(timer);
    // The clear button empties the field at once, so the list is whole at once too.
    if (field.value) timer = setTimeout(apply, typingPause);
    else apply();
  });
  field.addEventListener("keydown", (event) => {
    const act = options.keyEvents?.[event.keyCode];
    if (!act) return;
    // It acts on what the typed text finds, not on what stood there before.
    if (timer) apply();
    // Enter may have led to another field, which is not to get a new line from it.
    if (act() === true || event.key === "Enter") event.preventDefault();
  });
  /** In an empty field Esc means the window around it, if there is one. */
  const giveUp = () => {
    const wasEmpty = field.value === "";
    clearFilter();
    return wasEmpty;
  };
  // Esc belongs to the field while it has the focus: else it would close the panel that holds the list.
  const preset = ovService.RandomHash(10);
  field.addEventListener("focusin", () => {
    ovService._hotkeys?.addPreset(preset, [{ key: 27, func: giveUp }], field);
  });
  field.addEventListener("focusout", () => ovService._hotkeys?.removePreset(preset));
  return { element: field, clearFilter };
}

registerOvServiceModule("ovServiceChat", () => ({ FilterFiled }), { project: ["chat", "support"] });
