import { html, render, type TemplateResult } from "lit";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { wireDate } from "../../../modules/ovtools/ovService/base/dates.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { HistoryDialog } from "../../service/ovDialogsList/records.ts";
import type { View } from "../../service/views.ts";
import { emptyState } from "../../ui/elements.ts";
import { LongList } from "../../ui/longList.ts";
import { personItem } from "../../ui/person.ts";
import { gridKeys } from "../../ui/rowKeys.ts";
import { scheduleDraw, scheduleIdleDraw } from "../../ui/scheduleDraw.ts";
import { findNamed, findOnly, searchKey } from "../../ui/searchKey.ts";
import { text } from "../../ui/texts.ts";
import { longDate } from "../../ui/times.ts";

/** A day heading, or a person with whom the user last talked on that day. */
type Row = string | HistoryDialog;

const rowHeight = 40;
const { adown, enter } = ovConst.keyCodes;

/** People with whom the user has talked, grouped by day, latest first. */
export function createView(root: RootScope): View<"HistoryDialogs"> {
  let container: HTMLElement | undefined;
  let field: HTMLElement | undefined;
  let filterText = "";
  const list = new LongList<Row>(rowHeight, row, (item) => (typeof item === "string" ? item : item.UIN));
  list.element.addEventListener("keydown", gridKeys);

  /**
   * Opens the only person found, or the first one of that name if several were listed. Called for Enter in the field.
   */
  function openFound(isListed: boolean): void {
    const people = list.items.filter((item) => typeof item !== "string");
    const named = findNamed(people, filterText, ({ DisplayName }) => DisplayName);
    const person = isListed ? (named[0] ?? people[0]) : findOnly(people, filterText);
    if (person) root.$broadcast("OpenPrivate", [person.UIN]);
  }

  /**
   * The history stores the name from the first conversation. It is only used for people who have left the directory.
   */
  function currentName({ UIN, DisplayName }: HistoryDialog): string {
    const { ChangeID = -1, DisplayName: known = "" } = root.$broadcast("getUserSmallInfo", [UIN]) ?? {};
    return ChangeID < 0 ? DisplayName : known;
  }

  const draw = scheduleDraw(() => {
    if (container?.hidden !== false) return;
    const dialogs = Object.values(root.$broadcast("getHistoryDialogs") ?? {})
      .map((dialog) => ({ ...dialog, DisplayName: currentName(dialog) }))
      .filter(({ DisplayName }) => searchKey(DisplayName).includes(filterText))
      .map((dialog) => [ovService.sortableDate(dialog.dtLastMessage), dialog] as const)
      .sort(([a], [b]) => (a < b ? 1 : -1));
    list.items = dialogs.flatMap(([, dialog], index): Row[] => {
      const before = dialogs[index - 1]?.[1];
      return before && dayOf(before) === dayOf(dialog) ? [dialog] : [longDate(wireDate(dayOf(dialog), false)), dialog];
    });
    render(
      html`<div class="ov-panel">
        ${field}${list.items.length ? list.element : emptyState("history", filterText ? text("notFound") : text("dialogs.noHistory"))}
      </div>`,
      container,
    );
  });

  function row(item: Row): TemplateResult {
    if (typeof item === "string") return html`<div class="ov-day">${item}</div>`;
    const { UIN, DisplayName, dtLastMessage } = item;
    return html`<button
      type="button"
      class="ov-item ov-person-row"
      @click=${() => void root.$broadcast("OpenPrivate", [UIN])}
    >
      ${personItem({ UIN, name: DisplayName })}
      <time class="ov-item-time">${ovService.formatDate(dtLastMessage, "hh:nn")}</time>
    </button>`;
  }

  root.$on("dListFillHistory", draw);
  root.$on("dListAddOrModifyUser", scheduleIdleDraw(draw));
  root.$on("dListHistoryRemoveUser", draw);
  root.$on("setAllUsersInfo", draw);

  return {
    show(element) {
      container = element;
      field ??= ovService.FilterFiled({
        id: "filterHistoryDialogs",
        filter(typed) {
          filterText = typed;
          draw();
        },
        noClearBtn: true,
        // The results must be drawn first.
        keyEvents: {
          [enter]: (isListed) => queueMicrotask(() => openFound(isListed)),
          [adown]: () => {
            queueMicrotask(() => list.element.querySelector("button")?.focus());
            return true;
          },
        },
      }).element;
      draw();
    },
  };
}

/** Returns the date of the last message, such as "05.03.2026". */
function dayOf({ dtLastMessage }: HistoryDialog): string {
  return dtLastMessage.slice(0, 10);
}
