import { readdir } from "node:fs/promises";
import { sep } from "node:path";
import type { BrowserWindow, OpenDialogOptions } from "electron";
import type { Shell } from "../host/program.ts";
import { ovLang } from "../textTables.ts";
import { uniqueName } from "./uniquePath.ts";

/** The system's file dialogs over one window. They return undefined if the user cancels. */
export interface FileDialogs {
  /** Asks where to save a file. If the name is taken in the folder, one with a number is suggested. */
  openDialogDownload(folder: string, name: string): Promise<string | undefined>;
  chooseFolder(folder: string): Promise<string | undefined>;
  /** Asks for a folder to save something in. */
  chooseFolderToSave(folder: string): Promise<string | undefined>;
  /** Whether files may be written into a folder. Asks the user if it isn't empty. */
  confirmNonEmptyFolder(folder: string): Promise<boolean>;
}

export function fileDialogs({ dialog }: Pick<Shell, "dialog">, window: BrowserWindow): FileDialogs {
  async function chooseFolder(folder: string, texts: Pick<OpenDialogOptions, "title" | "buttonLabel"> = {}) {
    const { canceled, filePaths } = await dialog.showOpenDialog(window, {
      ...texts,
      defaultPath: startFolder(folder),
      properties: ["openDirectory", "createDirectory"],
    });
    return canceled ? undefined : filePaths[0];
  }

  return {
    async openDialogDownload(folder, name) {
      const start = startFolder(folder);
      const defaultPath = start + (await uniqueName(start, name));
      const { canceled, filePath } = await dialog.showSaveDialog(window, {
        defaultPath,
        properties: ["showOverwriteConfirmation"],
      });
      return canceled ? undefined : filePath || undefined;
    },
    chooseFolder: (folder) => chooseFolder(folder),
    chooseFolderToSave: (folder) => chooseFolder(folder, { title: ovLang(17), buttonLabel: ovLang(18) }),
    async confirmNonEmptyFolder(folder) {
      const present = await readdir(folder).catch(() => []);
      if (!present.length) return true;
      const { response } = await dialog.showMessageBox(window, {
        type: "question",
        message: ovLang(7),
        detail: systemPath(folder),
        buttons: [ovLang(8), ovLang(6)],
        defaultId: 1,
        cancelId: 1,
      });
      return response === 0;
    },
  };
}

/**
 * Returns the folder in the system's notation, with a separator at the end. For an empty one the system chooses the
 * start.
 */
function startFolder(folder: string): string {
  const path = systemPath(folder);
  return !path || path.endsWith(sep) ? path : path + sep;
}

/** Paths are stored with "/" in the profile. */
export const systemPath = (path: string): string => path.replaceAll(sep === "\\" ? "/" : "\\", sep);
