import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { RightSideOptions } from "./rightSide.ts";

/** Settings of the window, stored for each user. */
interface WrapperOptions extends RightSideOptions {
  leftWidth: number;
  rightWidth: number;
}

interface OptionsStore {
  /** Loads the stored settings. Changes aren't stored before that. */
  load(): Promise<Partial<WrapperOptions>>;
  /** Stores the changes after a short delay, several at once. */
  keep(changes: Partial<WrapperOptions>): void;
}

const saveDelayMs = 200;

export function createOptionsStore(root: RootScope): OptionsStore {
  let isLoaded = false;
  let changed: Partial<WrapperOptions> | undefined;

  return {
    async load() {
      const options = await root.Storage.options.load();
      isLoaded = true;
      if (typeof options.currentDownloadFolder === "string") {
        ovConst.currentDownloadFolder = options.currentDownloadFolder;
      }
      return options;
    },
    keep(changes) {
      if (!isLoaded) return;
      if (!changed) {
        setTimeout(() => {
          void root.Storage.options.save({ ...changed });
          changed = undefined;
        }, saveDelayMs);
      }
      changed = { ...changed, ...changes };
    },
  };
}
