import { html, render, type TemplateResult } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { View } from "../../service/views.ts";
import { delayedLoadingState, emptyState } from "../../ui/elements.ts";
import { endResultWait, isAwaiting } from "../../ui/keyboardFocus.ts";
import { personItem } from "../../ui/person.ts";
import { canBeRead } from "../../ui/searchKey.ts";
import { text } from "../../ui/texts.ts";
import { type FoundUser, userSearch } from "./findUsers.ts";

const maxResults = 30;

/** Results of the search field above, whose keys move through them. */
export function createView(root: RootScope): View<"Search"> {
  /** Whether results may appear at once, because the user has no row to click on or has pressed Enter. */
  const canShowAtOnce = () => !found?.length || isEntered;
  const search = userSearch(root, maxResults, canShowAtOnce);
  let container: HTMLElement | undefined;
  let query = "";
  /** Undefined until the first answer. */
  let found: FoundUser[] | undefined;
  let current = 0;
  let listedAt = 0;
  /** The person meant by Enter before the user can have read the results. */
  let meant: FoundUser | undefined;
  /** Whether the results belong to an earlier search text. */
  let isOutdated = false;
  /** Whether the user has pressed Enter before the answer, which then opens the person of that name. */
  let isEntered = false;

  function draw(): void {
    if (container?.hidden !== false) return;
    render(
      html`<div class="ov-panel ov-rows" role="listbox" aria-label=${text("people.search")}>
        ${found?.length ? found.map(row) : isOutdated ? delayedLoadingState() : found ? emptyState("search", text("notFound")) : ""}
      </div>`,
      container,
    );
    container.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest" });
  }

  function row({ UIN, DISPLAYNAME, STATE, EMAIL }: FoundUser, index: number): TemplateResult {
    const open = () => {
      current = index;
      draw();
      root.$broadcast("OpenPrivate", [UIN]);
    };
    return html`<div
      class="ov-item"
      role="option"
      aria-selected=${index === current}
      ?data-absent=${STATE === ovConst.states.offline}
      @click=${open}
    >
      ${personItem({ UIN, name: DISPLAYNAME, state: STATE, line: `UIN: ${UIN}${EMAIL ? `, ${EMAIL}` : ""}` })}
    </div>`;
  }

  const step = (by: number) => () => {
    if (!found?.length || isOutdated || container?.hidden) return;
    current = (current + by + found.length) % found.length;
    meant = found[current];
    draw();
  };
  root.$on("nextUser", step(1));
  root.$on("prevUser", step(-1));

  function openCurrent(): void {
    isEntered = isOutdated;
    if (!isOutdated) openDialog(canBeRead(listedAt) ? found?.[current] : meant);
  }

  /** Opens the dialog with the person. If there is none, returns the focus to the search field. */
  function openDialog(user: FoundUser | undefined): void {
    // If the user has done something else since they pressed Enter, nothing may open.
    if (!isAwaiting()) return;
    if (user) return void root.$broadcast("OpenPrivate", [user.UIN]);
    endResultWait();
    // After an empty result, the next key replaces the text. Otherwise the user can complete the name.
    root.$broadcast("showGlobalSearch", [Boolean(found?.length)]);
  }

  return {
    show(element, text = "") {
      container = element;
      if (text === query) return draw();
      query = text;
      isOutdated = true;
      isEntered = false;
      draw();
      search(text, (users, named) => {
        isOutdated = false;
        found = users;
        listedAt = performance.now();
        // The only result may also have been found by its login or address.
        meant = users.length === 1 ? users[0] : named;
        current = 0;
        draw();
        if (isEntered) openDialog(meant);
        isEntered = false;
      });
    },
    hide() {
      query = "";
      found = undefined;
      isEntered = false;
    },
    events: { openCurrent },
  };
}
