import type { BrowserWindow, Notification } from "electron";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { error, messageOf, warn } from "../quorlConsole.ts";
import { OVPathes } from "../records.ts";
import type { HostContext } from "./handlers.ts";
import { bringForward, type Shell, waitForPage } from "./program.ts";
import type { Tray } from "./Tray.ts";

/** Draws the user's attention while the window isn't in front. */
export interface Notifications {
  show(title: string, text: string, itemID: string, noBlink: boolean): void;
  /** Closes the current notification, or only if it is about this item. */
  hide(itemID?: string): void;
  /** Stops the blinking icon and the flashing taskbar entry. */
  breakBlink(): void;
  setBadge(count: number): void;
  setTitle(title: string): void;
}

const badgeDelayMs = 500;
/** A click that comes sooner after a change is meant for the previous notification. */
const minReadingTimeMs = 500;

interface Shown {
  notice: Notification;
  isShown: boolean;
  itemID: string;
  /** When the first of consecutive notifications about this item was shown. */
  since: number;
  /** The item of the notification before those. */
  previousItemID: string;
}

/** Returns the item that a click at this moment is meant for. */
const itemForClick = ({ itemID, since, previousItemID }: Shown): string =>
  performance.now() - since < minReadingTimeMs ? previousItemID : itemID;

/**
 * Characters that XML doesn't allow, such as the vertical tab that presentations use as a line break. Windows receives
 * notifications as XML and would show none; on other desktops, some of these characters crash the browser.
 */
const invalidCharacters = /[^\P{Cc}\n\t]|\p{Noncharacter_Code_Point}/gu;

export function createNotifications(shell: Shell, window: BrowserWindow, tray: Tray, host: HostContext): Notifications {
  let current: Shown | undefined;
  let isBadgePending = false;
  let msgCount = 0;
  let title = "";
  let hasCountInTitle = false;
  const isWindows = process.platform === "win32";
  const isUnity = process.platform === "linux" && /unity/i.test(process.env.XDG_CURRENT_DESKTOP ?? "");
  const hasBadge = process.platform === "darwin" || isUnity;
  const wants = (setting: "EventsShowPopupTrayWindow" | "EventsTrayBlinkOnTaskBar"): boolean =>
    Number(host.settings.client_settings[setting]) === 1;

  const hide = (itemID?: string): void => {
    if (itemID && itemID !== current?.itemID) return;
    current?.notice.close();
    current = undefined;
  };

  const popUp = (title: string, text: string, itemID: string): void => {
    const last = current?.isShown ? current : undefined;
    hide();
    const notice = new shell.Notification({
      title: title.replace(invalidCharacters, " "),
      body: text.replace(invalidCharacters, " "),
      silent: true,
      icon: `${OVPathes.Images}256x256.png`,
    });
    const { since, previousItemID } =
      last?.itemID === itemID ? last : { since: performance.now(), previousItemID: last ? itemForClick(last) : itemID };
    const shown: Shown = { notice, isShown: true, itemID, since, previousItemID };
    current = shown;
    notice.on("close", () => {
      shown.isShown = false;
    });
    notice.on("click", async () => {
      shown.isShown = false;
      host.send(CMD.ec_open_dialog, { itemID: itemForClick(shown) });
      notice.close();
      // Until a busy page has switched the dialog, the user's keystrokes would go to the previous one.
      await waitForPage(window);
      bringForward(window);
    });
    notice.on("failed", (_event, reason) => error(`Notification failed: ${reason}`));
    notice.show();
  };

  /** Shows the unread count in the title of a minimized or hidden window on desktops without badges. */
  const countInTitle = (wanted: boolean): void => {
    if (!title || window.isDestroyed() || (!wanted && !hasCountInTitle)) return;
    hasCountInTitle = wanted && msgCount > 0;
    window.setTitle(hasCountInTitle ? `(${msgCount}) ${title}` : title);
  };
  if (!hasBadge) {
    window.on("minimize", () => countInTitle(true));
    window.on("hide", () => countInTitle(true));
    window.on("restore", () => countInTitle(false));
    window.on("show", () => countInTitle(false));
  }

  const showBadge = (): void => {
    isBadgePending = false;
    if (hasBadge) shell.app.setBadgeCount(msgCount);
    else countInTitle(window.isMinimized() || !window.isVisible());
    try {
      shell.app.dock?.setBadge(msgCount ? String(msgCount) : "");
    } catch (failure) {
      warn(`The dock shows no count: ${messageOf(failure)}`);
    }
  };

  const setBadge = (count: number): void => {
    msgCount = count;
    // Throttles the badge, because many messages may arrive at once.
    if (!isBadgePending) setTimeout(showBadge, badgeDelayMs);
    isBadgePending = true;
  };

  // The page reloads when the user logs out; the next user must not see these messages.
  window.webContents.on("did-navigate", () => {
    hide();
    if (msgCount) setBadge(0);
  });

  return {
    hide,
    setBadge,
    show(title, text, itemID, noBlink) {
      if (window.isFocused() && window.isVisible() && !window.isMinimized()) return;
      if (wants("EventsShowPopupTrayWindow")) popUp(title, text, itemID);
      if (noBlink || tray.isBlinking() || !wants("EventsTrayBlinkOnTaskBar")) return;
      tray.blinkPost();
      if (isWindows) window.flashFrame(true);
    },
    breakBlink() {
      tray.clearBlink();
      if (isWindows && !window.isDestroyed()) window.flashFrame(false);
    },
    setTitle(wanted) {
      title = wanted;
      if (hasCountInTitle) countInTitle(true);
      else window.setTitle(title);
    },
  };
}
