/** The filter field above most lists of the window. */
import "@vaadin/text-field";
import { html, render } from "lit";
import { icon } from "../../../source/ui/elements.ts";
import { canBeRead, searchKey } from "../../../source/ui/searchKey.ts";
import { text } from "../../../source/ui/texts.ts";
import { ovService, registerOvServiceModule } from "./ovServices.ts";

declare module "./ovServices.ts" {
  interface OvService {
    FilterFiled: typeof FilterFiled;
  }
}

interface FilterOptions {
  /** Shows the items whose `searchKey` contains this text. An empty text shows all. */
  filter: (text: string) => void;
  id?: string;
  placeholder?: string;
  /**
   * Handlers by key code, for keys that act on the list while the field has the focus. If one returns true, the field
   * doesn't get the key. `isListed` tells whether the user could see the items that match, before they pressed the key.
   */
  keyEvents?: Record<number, (isListed: boolean) => unknown>;
  /** Called with the text as typed, without changing its case. */
  OnEnterText?: (text: string) => void;
  onClear?: () => void;
  noClearBtn?: boolean;
}

interface FilterField {
  element: HTMLElement;
  clearFilter(): void;
  /** Applies a text that was just typed, without waiting for more. */
  applyPending(): void;
}

const debounceMs = 500;

function FilterFiled(options: FilterOptions): FilterField {
  const field = document.createElement("vaadin-text-field");
  if (options.id) field.id = options.id;
  field.className = "ov-filter";
  field.placeholder = options.placeholder ?? text("filter.placeholder");
  field.accessibleName = field.placeholder;
  field.clearButtonVisible = !options.noClearBtn;
  const searchIcon = document.createElement("span");
  searchIcon.slot = "prefix";
  render(html`${icon("search")}`, searchIcon);
  field.append(searchIcon);

  let filtered = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let listedAt = 0;
  const apply = () => {
    clearTimeout(timer);
    timer = undefined;
    const text = field.value.trim();
    if (text) options.filter(searchKey(text));
    else if (filtered) showAll();
    filtered = text !== "";
    listedAt = performance.now();
    options.OnEnterText?.(text);
  };
  const applyPending = () => {
    if (timer !== undefined) apply();
  };
  const showAll = () => {
    options.filter("");
    options.onClear?.();
  };
  const clearFilter = () => {
    clearTimeout(timer);
    timer = undefined;
    field.value = "";
    if (filtered) showAll();
    filtered = false;
  };

  field.addEventListener("input", () => {
    clearTimeout(timer);
    // The clear button empties the field, and then the whole list is shown immediately.
    if (field.value) timer = setTimeout(apply, debounceMs);
    else apply();
  });
  field.addEventListener("keydown", (event) => {
    const act = options.keyEvents?.[event.keyCode];
    if (!act) return;
    const isEnter = event.key === "Enter";
    // If Enter is held down, it would soon choose the first of several items.
    if (isEnter && event.repeat) return event.preventDefault();
    const isListed = timer === undefined && canBeRead(listedAt);
    // Applies the pending filter first, so that the key acts on the items that match.
    applyPending();
    // Enter may have moved the focus to another field, which would get a line break.
    if (act(isListed) === true || isEnter) event.preventDefault();
  });
  /** Escape clears the field. If it is already empty, the key is left to the surrounding window. */
  const onEscape = () => {
    const wasEmpty = field.value === "";
    clearFilter();
    return wasEmpty;
  };
  // While the field has the focus, it handles Escape. Otherwise the key would close the panel with the list.
  const preset = ovService.RandomHash(10);
  field.addEventListener("focusin", () => {
    ovService._hotkeys?.addPreset(preset, [{ key: 27, func: onEscape }], field);
  });
  field.addEventListener("focusout", () => ovService._hotkeys?.removePreset(preset));
  return { element: field, clearFilter, applyPending };
}

registerOvServiceModule("ovServiceChat", () => ({ FilterFiled }), { project: ["chat", "support"] });
