import { html, render, type TemplateResult } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { View } from "../../service/views.ts";
import { delayedLoadingState, emptyState } from "../../ui/elements.ts";
import { endResultWait, isAwaiting } from "../../ui/keyboardFocus.ts";
import { personItem } from "../../ui/person.ts";
import { searchKey } from "../../ui/searchKey.ts";
import { type FoundUser, userSearch } from "./findUsers.ts";

const mostFound = 30;

/** Whom the search field above has found. Its keys move through the people here. */
export function createView(root: RootScope): View<"Search"> {
  const search = userSearch(root, mostFound, () => !found?.length || isEntered);
  let place: HTMLElement | undefined;
  let wanted = "";
  /** Nothing until the first answer. */
  let found: FoundUser[] | undefined;
  let current = 0;
  /** These were found for a text that is no longer the wanted one: nobody means them. */
  let isOutdated = false;
  /** The user has pressed Enter before the answer, which then opens its first person. */
  let isEntered = false;

  function draw(): void {
    if (place?.hidden !== false) return;
    render(
      html`<div class="ov-panel ov-rows" role="listbox" aria-label=${ovService.Lang(695)}>
        ${found?.length ? found.map(row) : isOutdated ? delayedLoadingState() : found ? emptyState("search", ovService.Lang(660)) : ""}
      </div>`,
      place,
    );
    place.querySelector("[aria-selected=true]")?.scrollIntoView({ block: "nearest" });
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
    if (!found?.length || isOutdated || place?.hidden) return;
    current = (current + by + found.length) % found.length;
    draw();
  };
  root.$on("nextUser", step(1));
  root.$on("prevUser", step(-1));

  function openCurrent(): void {
    isEntered = isOutdated;
    // The user may have gone on to something else since.
    if (isOutdated || !isAwaiting()) return;
    const user = found?.[current];
    if (user) return void root.$broadcast("OpenPrivate", [user.UIN]);
    endResultWait();
    root.$broadcast("showGlobalSearch");
  }

  return {
    show(element, text = "") {
      place = element;
      if (text === wanted) return draw();
      wanted = text;
      isOutdated = true;
      isEntered = false;
      draw();
      search(text, (users) => {
        isOutdated = false;
        found = users;
        // Without a look at the list the user means a name, not a number or an address that holds the text as well.
        const isMeant = ({ DISPLAYNAME }: FoundUser) => ` ${searchKey(DISPLAYNAME)}`.includes(` ${searchKey(text)}`);
        current = isEntered ? Math.max(users.findIndex(isMeant), 0) : 0;
        draw();
        if (isEntered) openCurrent();
      });
    },
    hide() {
      wanted = "";
      found = undefined;
      isEntered = false;
    },
    events: { openCurrent },
  };
}
