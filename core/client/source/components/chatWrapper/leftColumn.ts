import { html, type TemplateResult } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { PanelName } from "../../service/views.ts";
import { toolButton } from "../../ui/elements.ts";
import { awaitResult, endResultWait } from "../../ui/keyboardFocus.ts";
import { words } from "../../ui/texts.ts";
import { canOpen, hideView, showView } from "../openView.ts";
import { drawOwnProfile } from "./ownProfile.ts";

const { adown, aup, enter, esc } = ovConst.keyCodes;

/** The left column: the dialogs, or in their place the main menu or whom a search has found. */
export class LeftColumn {
  shown: PanelName = "Dialogs";
  readonly #root: RootScope;
  readonly #changed: () => void;
  /** There while the user searches. */
  #searchField: HTMLElement | undefined;

  constructor(root: RootScope, changed: () => void) {
    this.#root = root;
    this.#changed = changed;
    root.$on("showHideMenu", (_event, [open = this.shown !== "MainMenu"]) => this.#toggleMenu(open));
    root.$on("showGlobalSearch", () => this.#openSearch());
    root.$on("closeGlobalSearch", () => this.#closeSearch());
  }

  /** The user has opened the menu or the search, which are for those, too, who have no list of dialogs. */
  get isAskedFor(): boolean {
    return this.shown !== "Dialogs" || this.#searchField !== undefined;
  }

  /** The window was built anew. */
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
    // A key opens it also while the column is hidden.
    if (open) this.#root.$broadcast("showLeftSide");
    // What the menu has opened over the conversation goes with it.
    if (!open) this.#root.$broadcast("setChatViewAndTools", [{}]);
    this.#show(open ? "MainMenu" : "Dialogs");
  }

  #openSearch(): void {
    if (!canOpen(this.#root, "Search")) return;
    // Whoever presses the key types a name next, which must not go into the open dialog: the column may be hidden, or the
    // search be open still from the last time.
    this.#root.$broadcast("showLeftSide");
    queueMicrotask(() => {
      this.#searchField?.focus();
      this.#searchField?.querySelector("input")?.select();
    });
    if (this.#searchField) return;
    this.#toggleMenu(false);
    const tell = (event: "nextUser" | "prevUser" | "openCurrent") => () => {
      this.#root.$broadcast(event);
      return true;
    };
    const open = () => {
      if (this.shown !== "Search") return true;
      // The server may still be searching. What the user types meanwhile is meant for the person, not for this field.
      awaitResult();
      (document.activeElement as HTMLElement).blur();
      return tell("openCurrent")();
    };
    const field = ovService.FilterFiled({
      id: "globalSearch",
      filter: () => {},
      OnEnterText: (text) => {
        // It waits for a pause in typing; the search may be over by then.
        if (field === this.#searchField) this.#show(text ? "Search" : "Dialogs", text || undefined);
      },
      keyEvents: { [adown]: tell("nextUser"), [aup]: tell("prevUser"), [enter]: open },
    }).element;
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

  /** What stands above the panels: the user himself and the ways to the other panels, or the search field. */
  head(): TemplateResult {
    const root = this.#root;
    if (this.#searchField) {
      const handleEvent = (event: KeyboardEvent) => {
        if (event.key !== "Escape") return;
        // It must neither clear the field alone nor hide the window.
        event.stopPropagation();
        this.#closeSearch();
      };
      return html`<header class="ov-left-head" @keydown=${{ handleEvent, capture: true }}>
        ${this.#searchField}${toolButton({ icon: "times", label: words.close, run: () => this.#closeSearch() })}
      </header>`;
    }
    const isMenu = this.shown === "MainMenu";
    return html`<header class="ov-left-head">
      ${drawOwnProfile(root)}
      ${toolButton({
        id: "btn_Search",
        icon: "search",
        label: ovService.Lang(695),
        hidden: isMenu || !canOpen(root, "Search"),
        run: () => this.#openSearch(),
      })}
      ${toolButton({
        id: "btn_MainMenu",
        icon: isMenu ? "times" : "bars",
        label: ovService.Lang(706),
        pressed: isMenu,
        hidden: !canOpen(root, "MainMenu"),
        run: () => this.#toggleMenu(!isMenu),
      })}
    </header>`;
  }
}
