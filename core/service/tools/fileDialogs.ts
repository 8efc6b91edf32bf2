import { readdir } from "node:fs/promises";
import { sep } from "node:path";
import type { BrowserWindow, OpenDialogOptions } from "electron";
import type { Shell } from "../host/program.ts";
import { ovLang } from "../textTables.ts";
import { uniqueName } from "./uniquePath.ts";

/** The system's dialogs for places on the disk, over one window. Without an answer the user has cancelled. */
export interface FileDialogs {
  /** Where to save a file. A name that is taken in the folder is offered with a number. */
  openDialogDownload(folder: string, name: string): Promise<string | undefined>;
  chooseFolder(folder: string): Promise<string | undefined>;
  /** Asks for a folder to save something in. */
  chooseFolderToSave(folder: string): Promise<string | undefined>;
  /** Whether files may be written into a folder: asked when something lies there. */
  mayFill(folder: string): Promise<boolean>;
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
    async mayFill(folder) {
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

/** Written as the system writes it, with a separator at the end. Without a folder the system chooses one. */
function startFolder(folder: string): string {
  const path = systemPath(folder);
  return !path || path.endsWith(sep) ? path : path + sep;
}

/** The profile keeps its paths with "/". */
export const systemPath = (path: string): string => path.replaceAll(sep === "\\" ? "/" : "\\", sep);
