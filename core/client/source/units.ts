/**
 * Creates the units of the page in order. Each gets the root scope and the units that it works with, so it can call
 * every unit created before it.
 *
 * Only what the login screen needs is created here. `sessionUnits.ts` is loaded once that is painted.
 */
import { OvConnect } from "../modules/controllers/ovConnect.ts";
import { bootFailed } from "../modules/ovtools/other/bootProgress.ts";
import { ovComponents } from "../modules/ovtools/other/ovComponents.ts";
import { OvStatistics } from "../modules/ovtools/other/ovStatistics.ts";
import { OvStorage } from "../modules/ovtools/other/ovStorage.ts";
import { loginController } from "./components/login/loginController.ts";
import { mainController } from "./components/main/mainController.ts";
import { OvCmdParser } from "./service/ovCmdParser/index.ts";
import { ovConst } from "./service/ovConst.ts";

export function startUnits(): void {
  const root = ovComponents.root;
  const connect = new OvConnect(root);
  new OvStorage(root);
  const statistics = new OvStatistics(root);
  const hub = new OvCmdParser(connect, root, { statistics });
  mainController(root, { hub, connect, statistics });
  loginController(root, sessionUnits);
  // A remembered login shows no form, so the session units are loaded at once.
  if (ovConst.LoginInfo.rm) void sessionUnits();
}

let starting: Promise<void> | undefined;
let withdraw = () => {};

/** Loads and creates the session units once. After a failed load the next login tries again. */
function sessionUnits(): Promise<void> {
  starting ??= import("./sessionUnits.ts").then(
    ({ startSessionUnits }) => {
      withdraw();
      startSessionUnits(ovComponents.root);
    },
    (failure) => {
      withdraw();
      withdraw = bootFailed(failure);
      starting = undefined;
      throw failure;
    },
  );
  return starting;
}
