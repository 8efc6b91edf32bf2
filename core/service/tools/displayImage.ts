import { createReadStream, type WriteStream } from "node:fs";
import { readFile } from "node:fs/promises";
import { pipeline } from "node:stream/promises";
import type { BrowserWindow } from "electron";
import type { PictureControl, ShownPicture } from "../../client/modules/cmd/channelRecords.ts";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import type { Shell } from "../host/program.ts";
import { attachContextMenu } from "../host/windowHooks.ts";
import { log, messageOf } from "../quorlConsole.ts";
import { OVPathes } from "../records.ts";
import { ovError } from "../textTables.ts";
import { writeAtomically } from "./atomicWrite.ts";
import type { Downloads } from "./downloadFile.ts";
import { fileDialogs } from "./fileDialogs.ts";
import type { ImageCache } from "./imageCache.ts";
import { nameInLink } from "./safeNames.ts";

interface Context {
  shell: Shell;
  mainWindow: BrowserWindow;
  cache: ImageCache;
  downloads: Downloads;
  /** Returns the link with the keys of the current session, or undefined if there is none. */
  freshLink(url: string): string | undefined;
}

/** Shows pictures from the server, each in a window of its own. */
export class ImageWindows {
  readonly #context: Context;
  /** Save dialogs belong to the window that was opened last. */
  readonly #open = new Set<BrowserWindow>();

  constructor(context: Context) {
    this.#context = context;
    // The page reloads when the user logs out; the next user must not see these pictures.
    context.mainWindow.webContents.on("did-navigate", () => {
      for (const window of this.#open) window.close();
    });
  }

  async displayImage(link: string): Promise<void> {
    const { shell, mainWindow, cache, downloads, freshLink } = this.#context;
    const url = freshLink(link);
    if (!url) return downloads.reportFailure("Download session is not ready");
    const name = imageFileName(url);
    // Opens on the display where the picture was clicked.
    const [x, y] = mainWindow.getPosition();
    const window = new shell.BrowserWindow({
      x,
      y,
      title: name,
      icon: `${OVPathes.Images}256x256.png`,
      frame: false,
      transparent: true,
      backgroundColor: "#00000000",
      webPreferences: { preload: `${OVPathes.Index}/client/build/picture.js`, contextIsolation: true },
    });
    this.#open.add(window);
    window.once("closed", () => this.#open.delete(window));
    window.removeMenu();
    window.maximize();
    this.#handleControls(window);

    const cached = cache.ensureCached(url).catch((failure) => {
      log(`imageCache fallback: ${messageOf(failure)}`);
      return undefined;
    });
    attachContextMenu(shell, window, async () => this.#savePicture(url, name, await cached), url);
    await window.loadFile(`${OVPathes.Index}/client/picture.html`);
    // The second click of a double click has brought the main window forward.
    if (!window.isDestroyed()) window.focus();
    const path = await cached;
    const content = path && (await readFile(path).catch(() => undefined));
    const excuse = ovError(CMD.errHost.eFileDownload, [name]);
    const picture: ShownPicture = { name, url, excuse, ...(content && { content }) };
    if (!window.isDestroyed()) window.webContents.send("previewImg", picture);
  }

  /** Asks where to save a picture, then downloads it. */
  async downloadImage(link: string): Promise<void> {
    await this.#savePicture(link, imageFileName(link));
  }

  async #savePicture(link: string, name: string, cached?: string): Promise<void> {
    const { shell, mainWindow, downloads, freshLink } = this.#context;
    const path = await fileDialogs(shell, [...this.#open].at(-1) ?? mainWindow).openDialogDownload("", name);
    if (!path) return;
    if (cached) {
      const copy = (file: WriteStream) => pipeline(createReadStream(cached), file);
      await downloads.run(path, undefined, () => writeAtomically(path, copy));
    } else if (/^data:/i.test(link)) {
      // A data URL, such as a person's photo, contains the picture itself.
      const content = Buffer.from(await (await fetch(link)).arrayBuffer());
      await downloads.run(path, undefined, () => writeAtomically(path, async (file) => void file.end(content)));
    } else await downloads.download(freshLink(link), path);
  }

  #handleControls(window: BrowserWindow): void {
    const controls: Record<PictureControl, () => void> = {
      close: () => window.close(),
      min: () => window.minimize(),
      max: () => (window.isMaximized() ? window.unmaximize() : window.maximize()),
    };
    const onControl = (event: { sender: unknown }, control: PictureControl): void => {
      if (event.sender === window.webContents && Object.hasOwn(controls, control)) controls[control]();
    };
    const { ipcMain } = this.#context.shell;
    ipcMain.on("previewCtrl", onControl);
    window.once("closed", () => ipcMain.off("previewCtrl", onControl));
  }
}

/** Returns the file name for a picture's address. */
function imageFileName(url: string): string {
  const data = /^data:(?:image\/([\w-]+))?/i.exec(url);
  return data ? `image.${(data[1] ?? "png").toLowerCase().replace("jpeg", "jpg")}` : nameInLink(url, "image.png");
}
