/** How the presence of people is shown: classes of their status icons, and states in lists. */

import { ovConst } from "../../../source/service/ovConst.ts";
import { registerOvServiceModule } from "./ovServices.ts";

declare module "./ovServices.ts" {
  interface OvService extends StatusMembers {}
}
type StatusMembers = typeof statusMembers;

const { offline, online, away, dnd, webOnline } = ovConst.states;
const iconClasses = new Map<number, string>([
  [offline, "statusOffline"],
  [online, "statusOnline"],
  [webOnline, "statusOnline"],
  [away, "statusAway"],
  [dnd, "statusDnd"],
]);

/** The class of a status icon; empty for a state that is none. */
function getColorForStatus(state: number | null | undefined): string {
  return iconClasses.get(state ?? Number.NaN) ?? "";
}

/** The class of a user's name, who is there or not. */
function getUserColorByStatus(state: number | null | undefined): string | undefined {
  const icon = getColorForStatus(state);
  if (!icon) return undefined;
  return icon === "statusOffline" ? "userStatusOffline" : "userStatusOnline";
}

/** Shows a user's new state in every view at once. */
function setStatusForUser(uin: number, state: number): void {
  for (const icon of document.getElementsByClassName(ovConst.storageOpts.STATUSICO + uin)) showStatus(icon, state);
}

/** Brings every icon to its user's state. The page is gone through once, however many people there are. */
function setStatusForEverybody(stateOf: (uin: number) => number): void {
  const prefix = ovConst.storageOpts.STATUSICO;
  for (const icon of document.getElementsByClassName("ov-presence")) {
    const own = [...icon.classList].find((name) => name.startsWith(prefix));
    if (own) showStatus(icon, stateOf(Number(own.slice(prefix.length))));
  }
}

function showStatus(icon: Element, state: number): void {
  const shown = getColorForStatus(state);
  if (shown && icon.classList.contains(shown)) return;
  icon.classList.remove(...iconClasses.values(), "statusDefault");
  if (shown) icon.classList.add(shown);
}

/** Writes the states into the users of a list or tree; who is not in the map is offline. */
function updateStatuses(states: ReadonlyMap<number, number> | undefined, list: readonly object[] | undefined): void {
  if (!states || !list) return;
  for (const item of list as readonly { UIN?: number; onlineState?: number; data?: object[] }[]) {
    if (item.UIN !== undefined) item.onlineState = states.get(item.UIN) ?? offline;
    if (item.data) updateStatuses(states, item.data);
  }
}

const statusMembers = {
  getColorForStatus,
  getUserColorByStatus,
  setStatusForUser,
  setStatusForEverybody,
  updateStatuses,
};

registerOvServiceModule("ovServiceStatusToolsChat", () => statusMembers, { project: "chat" });
