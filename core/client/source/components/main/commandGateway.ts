import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { CommandArgument } from "../../../modules/ovtools/other/commands.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { OvCmdParser } from "../../service/ovCmdParser/index.ts";
import { ovConst } from "../../service/ovConst.ts";

type AnyCommand = [code: string, ...args: unknown[]];

const loginCommands: ReadonlySet<string> = new Set([CMD.Login, CMD.Register, CMD.cs_login_by_token]);

interface CommandCounter {
  setValueByCMD(code: string, ...args: unknown[]): void;
}

/** Creates the functions through which the page sends all commands and handles all incoming ones. */
export function createCommandGateway(
  root: RootScope,
  hub: OvCmdParser,
  statistics?: CommandCounter,
): Pick<RootScope, "SendCMDToServer" | "ProcessCMD"> {
  function cancelLogin(): void {
    tellHost(CMD.ce_drop_connect);
    root.$broadcast("loginCancelled");
  }

  function send([first, ...rest]: AnyCommand): void {
    const locksInterface = first === ovConst.lockInterface;
    const command = (locksInterface ? rest : [first, ...rest]) as AnyCommand;
    if (locksInterface) {
      const [code] = command;
      const callback = command.at(-1);
      const isLogin = loginCommands.has(code);
      // If the user stops waiting, a late answer must not open anything.
      const cancelRequest = () => hub.forgetRequest(code, callback);
      root.$broadcast("lockInterface", isLogin ? [true, cancelLogin] : [false, cancelRequest]);
    }
    if (hub.addCustomCbCMD(...command)) command.pop();
    statistics?.setValueByCMD(...command);
    if (hub.MultiSender(...(command as [string, ...CommandArgument[]]))) hub.runCmd(true, command);
  }

  return {
    SendCMDToServer: send as RootScope["SendCMDToServer"],
    ProcessCMD([code, data]) {
      statistics?.setValueByCMD(code, data);
      if (hub.MultiParser(code, data)) hub.runCmd(false, [code, data]);
    },
  };
}
