import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { readDialogId } from "../../service/dialogIds.ts";
import { ovConst } from "../../service/ovConst.ts";
import { openUnsolicited } from "../../service/userAttention.ts";
import { endResultWait } from "../../ui/keyboardFocus.ts";
import { isUserBusy } from "../../ui/unsolicited.ts";
import { conferenceId, type DialogItem, type DialogRows, privateId } from "./dialogRows.ts";

interface Panel {
  open(item: DialogItem): void;
  /** Called when rows have changed. */
  changed(): void;
  /** Stops the blinking of the tray icon if everything is read. */
  checkBadges(): void;
}

/** Updates the rows when the dialogs, or the people in them, change. */
export function subscribeToDialogs(root: RootScope, rows: DialogRows, panel: Panel): void {
  const { changed, checkBadges } = panel;

  // Conferences
  root.$on("addOrUpdateConfDialogs", (_event, [conference]) => {
    rows.putConference(conference);
    changed();
  });
  root.$on("updateConfPreview", (_event, [uid, preview]) => {
    rows.previewConference(uid, preview);
    changed();
  });
  root.$on("updateChUserCount", (_event, [uid, userCount]) => {
    rows.changeConference(uid, { userCount });
    changed();
  });
  root.$on("conf_status_change", (_event, [{ UID, State }]) => {
    rows.changeConference(UID, { State });
    changed();
  });

  // Private dialogs
  root.$on("addOrUpdatePrivateDialog", (_event, [dialog]) => {
    rows.putPrivate(dialog);
    changed();
    checkBadges();
  });
  root.$on("updateDialogInfo", (_event, [uin, { DisplayName }]) => {
    if (DisplayName) rows.changePrivate(uin, { Name: DisplayName });
    changed();
  });
  root.$on("sortDialogsList", () => {
    rows.sortPrivates();
    rows.areLoaded = true;
    changed();
  });
  root.$on("changeStateForUser", (_event, [uin, onlineState]) => {
    rows.changePrivate(uin, { onlineState });
    changed();
  });
  root.$on("allUsersOnlineStatusesChanged", (_event, [states]) => {
    rows.takeStates(states);
    changed();
  });

  // Both
  root.$on("updateCounter", (_event, [update, isCounted]) => {
    rows.count(update, isCounted);
    changed();
    checkBadges();
  });
  root.$on("unsentChanged", (_event, [dialogs]) => {
    rows.unsent = new Set([...dialogs].map((dialog) => `d${dialog}`));
    changed();
  });
  root.$on("on_mainWindowFocused", () => {
    if (!ovConst.LoggedIn) return;
    // New messages in the open dialog are visible now.
    rows.select(rows.selected);
    checkBadges();
    // Redraws the times: on a new day, those of yesterday have to be shown as dates.
    changed();
  });
  root.$on("clearNotificationBlink", () => tellHost(CMD.ce_break_blink));

  // Removed dialogs
  let isRemovingAll = false;
  root.$on("removePrivateFromDialogs", (_event, [uin, unasked = false]) => {
    const id = privateId(uin);
    const at = rows.privates.findIndex((item) => item.id === id);
    const wasOpen = rows.selected === id;
    rows.remove(id);
    changed();
    if (at >= 0) root.$broadcast("removeFrameChat", ["UIN", uin]);
    const isLast = !rows.privates.length && !rows.conferences.some((item) => item.id === rows.selected);
    if (isRemovingAll || !(wasOpen || (isLast && !unasked))) return;
    openNext(rows.privates[at] ?? rows.privates.at(-1) ?? rows.conferences[0], unasked);
  });
  root.$on("removeConfFromDialogs", (_event, [uid, unasked]) => {
    const id = conferenceId(uid);
    if (!rows.find(id)) return;
    const wasOpen = rows.selected === id;
    rows.remove(id);
    changed();
    root.$broadcast("removeFrameChat", ["UID", uid]);
    if (wasOpen || !(rows.conferences.length || rows.privates.length)) {
      openNext(rows.conferences[0] ?? rows.privates[0], unasked);
    }
  });
  root.$on("clearAllDialogsMessages", () => {
    const wasOpen = rows.privates.some((item) => item.id === rows.selected);
    // Otherwise each removal would open the next dialog, and request it from the server.
    isRemovingAll = true;
    for (const { UIN } of [...rows.privates]) {
      root.$broadcast("clearPrivHistory", [UIN, 0]);
      root.$broadcast("removeDialogFromList", [UIN, true]);
    }
    isRemovingAll = false;
    root.$broadcast("clearPrivatesOnReconnect");
    if (wasOpen) openNext(rows.conferences[0], true);
  });
  root.$on("clearAllConfMessages", () => {
    for (const { UID } of rows.conferences) root.$broadcast("clearConfHistory", [UID, 0]);
  });

  /**
   * Called when the open dialog was removed. Opens the next one, or the welcome page. If others have removed the
   * dialog, no other one opens while the user is busy: a voice message that they are recording would go there. A page
   * that is shown instead of a dialog, or over it, stays.
   */
  function openNext(next: DialogItem | undefined, isUnasked: boolean): void {
    if (next && !(isUnasked && isUserBusy()) && root.visibleFrame() === "ChatFrame") {
      const open = () => panel.open(next);
      if (isUnasked) openUnsolicited(root, open);
      else open();
      return;
    }
    rows.selected = "";
    // No other dialog follows the one that the user has left.
    if (!isUnasked) endResultWait();
    if (readDialogId(root.GetChatTypeID())) {
      root.SetPrivate(-1);
      root.showWelcome();
    }
    changed();
  }
}
