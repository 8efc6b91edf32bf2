import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { dialogActions } from "../../service/contributionPoints.ts";
import type { OpenDialog } from "../../service/dialogIds.ts";
import { ovConst } from "../../service/ovConst.ts";
import { text } from "../../ui/texts.ts";

/** The dialog whose history is searched, in the server's terms. */
export interface SearchScope {
  Kind: "conf" | "priv";
  ID: number;
  Key: string;
  Title: string;
}

declare module "../../service/views.ts" {
  interface ViewParameters {
    HistorySearch: SearchScope;
  }
}

function scopeOf({ isConference, number, title }: OpenDialog): SearchScope {
  if (isConference) return { Kind: "conf", ID: number, Key: `conf:${number}`, Title: title };
  const pair = [number, ovConst.UserInfo.UIN].sort((a, b) => a - b);
  return { Kind: "priv", ID: number, Key: `priv:${pair.join(":")}`, Title: title };
}

/** Adds the history search to the actions of a dialog. */
export function addHistorySearch(root: RootScope): void {
  dialogActions.add({
    id: "searchHistoryBtn",
    group: "history",
    order: 0,
    icon: "search",
    key: { key: ovConst.keyCodes.f, ctrlKey: true, shiftKey: true },
    label: () => text("historySearch.title"),
    fits: ({ isConference, number }) => isConference || number !== ovConst.VerlaUIN,
    run: (dialog) => void root.$broadcast("setChatViewAndTools", [{ frame: "HistorySearch", params: scopeOf(dialog) }]),
  });
}
