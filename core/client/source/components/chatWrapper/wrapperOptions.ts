import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { RightSideOptions } from "./rightSide.ts";

/** What is kept of the window for each user. */
interface WrapperOptions extends RightSideOptions {
  leftWidth: number;
  rightWidth: number;
}

interface OptionsKeeper {
  /** Loads what is stored; nothing is written before that has come. */
  load(): Promise<Partial<WrapperOptions>>;
  /** Writes the changes of a moment together. */
  keep(changes: Partial<WrapperOptions>): void;
}

const saveDelay = 200;
const askDelay = 100;

export function optionsKeeper(root: RootScope): OptionsKeeper {
  let isLoaded = false;
  let changed: Partial<WrapperOptions> | undefined;

  return {
    async load() {
      const options = await root.Storage.options.load();
      isLoaded = true;
      if (typeof options.currentDownloadFolder === "string") {
        ovConst.currentDownloadFolder = options.currentDownloadFolder;
      }
      askDelayedCommands(root, Number(options.TechID) || 0);
      return options;
    },
    keep(changes) {
      if (!isLoaded) return;
      if (!changed) {
        setTimeout(() => {
          void root.Storage.options.save({ ...changed });
          changed = undefined;
        }, saveDelay);
      }
      changed = { ...changed, ...changes };
    },
  };
}

/** Orders that the server gave while the user was away; `known` is the last that was taken. */
function askDelayedCommands(root: RootScope, known: number): void {
  const { TechID = 0 } = ovConst.UserInfo;
  if (known === Number(TechID)) return;
  setTimeout(() => root.SendCMDToServer([CMD.cs_get_delayed_commands, ovConst.SessionID, known]), askDelay);
  void root.Storage.options.save({ TechID });
}
