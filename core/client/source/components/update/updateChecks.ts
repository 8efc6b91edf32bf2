import { CMD } from "../../../modules/cmd/cmd.ts";
import { askHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";

const checkIntervalMs = 3_600_000;

/** Regularly asks whether the server has a newer client. The dialogs then show a button for it. */
export function updateChecks(root: RootScope): void {
  let isAvailable = false;
  /** Identifies the check that is in flight. */
  let pending: object | undefined;
  let timer: number | undefined;

  function setAvailable(available: boolean): void {
    isAvailable = available;
    root.$broadcast("updateAvailabilityChanged", [{ available }]);
  }

  async function check(): Promise<void> {
    if (!ovConst.LoggedIn || pending) return;
    const mine = {};
    pending = mine;
    const offer = await askHost(CMD.ce_check_update).catch(() => ({ available: false }));
    // The session may have ended, and the next one may be with another server.
    if (pending !== mine) return;
    pending = undefined;
    setAvailable(offer.available);
  }

  root.$on("checkUpdate", check);
  root.$on("getUpdateAvailable", () => isAvailable);
  root.$on("startUpdateFromChat", () => {
    if (isAvailable) root.$broadcast("showUpdate", ["wanted"]);
  });
  root.$on("updateWithdrawn", () => setAvailable(false));
  root.$on("StartPingTimer", () => {
    timer ??= window.setInterval(check, checkIntervalMs);
  });
  root.$on("StopPingTimer", () => {
    clearInterval(timer);
    timer = undefined;
    pending = undefined;
    setAvailable(false);
  });
}
