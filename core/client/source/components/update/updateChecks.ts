import { CMD } from "../../../modules/cmd/cmd.ts";
import { askHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { ask } from "../../ui/overlays.ts";
import { words } from "../../ui/texts.ts";

/** In milliseconds. */
const hour = 3_600_000;

/** Looks now and then whether the server has a newer client; the dialogs then show a button for it. */
export function updateChecks(root: RootScope): void {
  let isAvailable = false;
  /** The check that is waiting for its answer. */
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
    // The session may be over; the next one can be with another server.
    if (pending !== mine) return;
    pending = undefined;
    setAvailable(offer.available);
  }

  async function update(): Promise<void> {
    if (!isAvailable) return;
    const closing = new AbortController();
    root.$on("StopPingTimer", () => closing.abort(), { signal: closing.signal });
    const isMeant = await ask({
      message: ovService.Lang(1119),
      confirm: ovService.Lang(1118),
      cancel: words.cancel,
      signal: closing.signal,
    });
    closing.abort();
    if (isMeant && isAvailable) root.$broadcast("showUpdate", ["wanted"]);
  }

  root.$on("checkUpdate", check);
  root.$on("getUpdateAvailable", () => isAvailable);
  root.$on("startUpdateFromChat", () => void update());
  root.$on("updateWithdrawn", () => setAvailable(false));
  root.$on("StartPingTimer", () => {
    timer ??= window.setInterval(check, hour);
  });
  root.$on("StopPingTimer", () => {
    clearInterval(timer);
    timer = undefined;
    pending = undefined;
    setAvailable(false);
  });
}
