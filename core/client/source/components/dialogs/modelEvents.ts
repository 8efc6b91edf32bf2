import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";
import { conferenceId, type DialogItem, type DialogRows, privateId } from "./dialogRows.ts";

interface Panel {
  open(item: DialogItem): void;
  /** The rows are to be drawn. */
  changed(): void;
  /** Has the tray icon stop blinking when everything is read. */
  checkBadges(): void;
}

/** What the models of the dialogs, and the people in them, tell the panel. */
export function followModels(root: RootScope, rows: DialogRows, panel: Panel): void {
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
    if (ovConst.LoggedIn) checkBadges();
  });
  root.$on("clearNotificationBlink", () => tellHost(CMD.ce_break_blink));

  // Dialogs that go
  root.$on("removePrivateFromDialogs", (_event, [uin]) => {
    const id = privateId(uin);
    const at = rows.privates.findIndex((item) => item.id === id);
    const wasOpen = rows.selected === id;
    rows.remove(id);
    changed();
    if (at >= 0) root.$broadcast("removeFrameChat", ["UIN", uin]);
    if (!rows.privates.length) {
      if (!rows.conferences.some((item) => item.id === rows.selected)) openAny();
    } else if (wasOpen) {
      const next = rows.privates[at] ?? rows.privates.at(-1);
      if (next) panel.open(next);
    }
  });
  root.$on("removeConfFromDialogs", (_event, [uid]) => {
    const id = conferenceId(uid);
    if (!rows.find(id)) return;
    const wasOpen = rows.selected === id;
    rows.remove(id);
    changed();
    const wasWriting = root.$broadcast("removeFrameChat", ["UID", uid]);
    // Others can end a conference at any moment: what is being written must not go on in front of other people.
    if (wasWriting) openNone();
    else if (wasOpen || !(rows.conferences.length || rows.privates.length)) openAny();
  });
  root.$on("clearAllDialogsMessages", () => {
    for (const { UIN } of [...rows.privates]) {
      root.$broadcast("clearPrivHistory", [UIN, 0]);
      root.$broadcast("removeDialogFromList", [UIN]);
    }
    root.$broadcast("clearPrivatesOnReconnect");
  });
  root.$on("clearAllConfMessages", () => {
    for (const { UID } of rows.conferences) root.$broadcast("clearConfHistory", [UID, 0]);
  });

  /** The first dialog that is left; without any, the place where one begins. */
  function openAny(): void {
    const next = rows.conferences[0] ?? rows.privates[0];
    if (next) panel.open(next);
    else openNone();
  }

  function openNone(): void {
    rows.selected = "";
    root.SetPrivate(-1);
    root.showWelcome();
    changed();
  }
}
