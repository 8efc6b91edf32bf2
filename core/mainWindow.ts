import { BrowserWindow, desktopCapturer, screen } from "electron";
import type { DesktopSource } from "./client/modules/cmd/bridge.ts";
import { chooseBounds, defaultSize, type SavedBounds } from "./savedBounds.ts";
import { error, messageOf, reason } from "./service/quorlConsole.ts";
import { OVPathes } from "./service/records.ts";

const startPage = `${OVPathes.Index}/client/index.html`;

/** Opens the program's only window and loads the page. Calls `giveUp` if the page can't be loaded. */
export function createMainWindow(saved: SavedBounds, show: boolean, giveUp: (failure: unknown) => void): BrowserWindow {
  const bounds = chooseBounds(saved, (rectangle) => screen.getDisplayMatching(rectangle).bounds);
  const window = new BrowserWindow({
    ...defaultSize,
    ...bounds,
    show,
    minWidth: 640,
    minHeight: 450,
    title: "Orvane Client",
    icon: `${OVPathes.Images}256x256.png`,
    autoHideMenuBar: true,
    webPreferences: {
      preload: `${OVPathes.Index}/client/build/preload.js`,
      contextIsolation: true,
      nodeIntegration: false,
      spellcheck: true,
      // Messages also arrive while the window is hidden, and their notifications must not be delayed.
      backgroundThrottling: false,
    },
  });
  if (bounds.x !== undefined) {
    // On Windows, display scaling and the window frame can change the bounds that were passed to the constructor.
    try {
      window.setBounds(bounds);
    } catch (failure) {
      error(`setBounds: ${messageOf(failure)}`);
    }
  }
  guardPermissions(window);
  window.webContents.on("did-fail-load", (_event, code, text, url) => {
    // The query string of links to the server's web services contains login data.
    error(`Can't load ${url.split("?")[0]}: ${text} (${code})`);
  });
  window.loadFile(startPage).catch((failure: NodeJS.ErrnoException) => {
    // Closing the window or reloading the page also aborts the load.
    if (!window.isDestroyed() && failure.code !== "ERR_ABORTED") giveUp(failure);
  });
  return window;
}

/** Returns the screens and windows that the page can share. */
export async function desktopSources(kinds?: ("screen" | "window")[]): Promise<DesktopSource[]> {
  const types = kinds?.length ? kinds : ["screen" as const, "window" as const];
  const sources = await desktopCapturer.getSources({ types, thumbnailSize: { width: 320, height: 180 } });
  return sources.map(({ id, name, display_id, thumbnail }) => ({
    id,
    name,
    display_id,
    thumbnailDataURL: thumbnail.isEmpty() ? null : thumbnail.toDataURL(),
  }));
}

/**
 * Grants permissions such as camera, microphone and screen capture to the client's own page only, not to embedded
 * pages.
 */
function guardPermissions({ webContents }: BrowserWindow): void {
  const { session } = webContents;
  /** The window never navigates away from the client's page. The origin of a page on disk is just "file:///". */
  const isOwnPage = (url: string): boolean => url === "file:///" || url === webContents.getURL();
  session.setPermissionRequestHandler((_contents, _permission, answer, { requestingUrl }) => {
    answer(isOwnPage(requestingUrl));
  });
  session.setPermissionCheckHandler((_contents, _permission, origin) => isOwnPage(origin));
  session.setDisplayMediaRequestHandler(async ({ securityOrigin }, answer) => {
    try {
      const [first] = isOwnPage(securityOrigin)
        ? await desktopCapturer.getSources({ types: ["screen", "window"] })
        : [];
      answer(first ? { video: first } : null);
    } catch (failure) {
      error(`No screen or window can be captured: ${reason(failure)}`);
      answer(null);
    }
  });
}
