import { html, type TemplateResult } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { PanelName } from "../../service/views.ts";
import { toolButton } from "../../ui/elements.ts";
import { awaitResult, endResultWait } from "../../ui/keyboardFocus.ts";
import { text } from "../../ui/texts.ts";
import { canOpen, hideView, showView } from "../openView.ts";
import { drawOwnProfile } from "./ownProfile.ts";

const { adown, aup, enter, esc } = ovConst.keyCodes;

/** The left column. It shows the dialogs, the main menu, or the people that a search has found. */
export class LeftColumn {
  shown: PanelName = "Dialogs";
  readonly #root: RootScope;
  readonly #changed: () => void;
  /** Only set while the user searches. */
  #searchField: HTMLElement | undefined;

  constructor(root: RootScope, changed: () => void) {
    this.#root = root;
    this.#changed = changed;
    root.$on("showHideMenu", (_event, [open = this.shown !== "MainMenu"]) => this.#toggleMenu(open));
    root.$on("showGlobalSearch", (_event, [isSameSearch]) => this.#openSearch(isSameSearch));
    root.$on("closeGlobalSearch", () => this.#closeSearch());
  }

  /** Whether the user has opened the menu or the search. Users without a list of dialogs can do that, too. */
  get isOpenedByUser(): boolean {
    return this.shown !== "Dialogs" || this.#searchField !== undefined;
  }

  /** Called when the window was built again. */
  start(): void {
    this.#forgetSearch();
    this.shown = "Dialogs";
    showView(this.#root, "Dialogs");
  }

  #show(panel: PanelName, params?: string): void {
    if (panel !== this.shown) hideView(this.#root, this.shown);
    this.shown = panel;
    showView(this.#root, panel, params);
    this.#changed();
  }

  #toggleMenu(open: boolean): void {
    if (open === (this.shown === "MainMenu") || !canOpen(this.#root, "MainMenu")) return;
    this.#forgetSearch();
    // The hotkey also works while the column is hidden.
    if (open) this.#root.$broadcast("showLeftSide");
    // Closes the page that the menu has opened over the conversation.
    if (!open) this.#root.$broadcast("setChatViewAndTools", [{}]);
    this.#show(open ? "MainMenu" : "Dialogs");
  }

  #openSearch(isSameSearch = false): void {
    if (!canOpen(this.#root, "Search")) return;
    // Focuses the search field even if the column is hidden or the search is still open. The user types a name next,
    // which must not go into the open dialog.
    this.#root.$broadcast("showLeftSide");
    queueMicrotask(() => {
      this.#searchField?.focus();
      // The rest of a name alone could find another person.
      if (!isSameSearch) this.#searchField?.querySelector("input")?.select();
    });
    if (this.#searchField) return;
    this.#toggleMenu(false);
    const sendEvent = (event: "nextUser" | "prevUser" | "openCurrent") => () => {
      this.#root.$broadcast(event);
      return true;
    };
    const open = () => {
      if (this.shown !== "Search") return true;
      // The server may still be searching. Text that is typed meanwhile is meant for the person who was found, not for
      // this field.
      awaitResult();
      (document.activeElement as HTMLElement).blur();
      return sendEvent("openCurrent")();
    };
    const field = ovService.FilterFiled({
      id: "globalSearch",
      filter: () => {},
      OnEnterText: (text) => {
        // Debounced while the user types, so the search may already be closed.
        if (field === this.#searchField) this.#show(text ? "Search" : "Dialogs", text || undefined);
      },
      keyEvents: { [adown]: sendEvent("nextUser"), [aup]: sendEvent("prevUser"), [enter]: open },
    }).element;
    // The user is typing another name: a late result of the last search must not open a dialog.
    field.addEventListener("focusin", endResultWait);
    this.#searchField = field;
    const close = () => this.#closeSearch();
    this.#root.hotKeyDispatcher.addPreset("SEARCH_USERS", [{ key: esc, func: close, lockPrev: true }], document);
    this.#changed();
  }

  #forgetSearch(): void {
    this.#searchField = undefined;
    this.#root.hotKeyDispatcher.removePreset("SEARCH_USERS");
  }

  #closeSearch(): void {
    if (!this.#searchField) return;
    this.#forgetSearch();
    endResultWait();
    this.#show("Dialogs");
    this.#root.$broadcast("focusToEnterChat");
  }

  /** Draws the head of the column: the user's profile and the buttons for the other panels, or the search field. */
  head(): TemplateResult {
    const root = this.#root;
    if (this.#searchField) {
      const handleEvent = (event: KeyboardEvent) => {
        if (event.key !== "Escape") return;
        // Otherwise the key would only clear the field, or hide the window.
        event.stopPropagation();
        this.#closeSearch();
      };
      return html`<header class="ov-left-head" @keydown=${{ handleEvent, capture: true }}>
        ${this.#searchField}${toolButton({ icon: "times", label: text("close"), run: () => this.#closeSearch() })}
      </header>`;
    }
    const isMenu = this.shown === "MainMenu";
    return html`<header class="ov-left-head">
      ${drawOwnProfile(root)}
      ${toolButton({
        id: "btn_Search",
        icon: "search",
        label: text("people.search"),
        hidden: isMenu || !canOpen(root, "Search"),
        run: () => this.#openSearch(),
      })}
      ${toolButton({
        id: "btn_MainMenu",
        icon: isMenu ? "times" : "bars",
        label: text("menu"),
        pressed: isMenu,
        hidden: !canOpen(root, "MainMenu"),
        run: () => this.#toggleMenu(!isMenu),
      })}
    </header>`;
  }
}
