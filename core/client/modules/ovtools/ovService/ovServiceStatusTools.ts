/** Shows the presence of users: the classes of status icons, and the states in lists. */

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

/** Returns the class of a status icon, or an empty string for an unknown state. */
function getColorForStatus(state: number | null | undefined): string {
  return iconClasses.get(state ?? Number.NaN) ?? "";
}

/** Returns the class for a user's name, which differs for users who are offline. */
function getUserColorByStatus(state: number | null | undefined): string | undefined {
  const icon = getColorForStatus(state);
  if (!icon) return undefined;
  return icon === "statusOffline" ? "userStatusOffline" : "userStatusOnline";
}

/** Updates a user's status icons in all views. */
function setStatusForUser(uin: number, state: number): void {
  for (const icon of document.getElementsByClassName(ovConst.storageOpts.STATUSICO + uin)) showStatus(icon, state);
}

/** Updates all status icons, in one pass through the page for any number of users. */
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

/** Sets the state of each user in a list or tree. Users who are not in the map are offline. */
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
