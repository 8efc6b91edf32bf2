import { CMD } from "../../../modules/cmd/cmd.ts";
import { onBundleDownloaded } from "../../../modules/ovtools/files/ovBundleFilesWriter.ts";
import { disableConversationInput, noteUserAction } from "../../ui/keyboardFocus.ts";
import { toast } from "../../ui/overlays.ts";
import { pageUncovered } from "../../ui/pageWindow.ts";
import { text } from "../../ui/texts.ts";
import { dialogName, readDialogId } from "../dialogIds.ts";
import { ovConst } from "../ovConst.ts";
import { session } from "../session.ts";
import { markUserAway, markUserBack, recheckReadState } from "../userAttention.ts";
import type { HostHandlers, HubContext } from "./hub.ts";

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** The user has returned to the window or, with `hasScrolled`, to the end of the open dialog. */
    on_mainWindowFocused(hasScrolled?: boolean): void;
    /** The window was closed with its button or with Esc. The program keeps running. */
    mainWindowHidden(): void;
  }
}

/** Handles the host's messages. */
export function hostHandlers(context: HubContext): HostHandlers {
  const { root } = context;
  const send = root.$broadcast.bind(root);

  /** Bypasses `SendCMDToServer`, so that the usage statistics don't count it as an action of the user. */
  function setState(state: number, name: string): void {
    if (!ovConst.LoggedIn) return;
    console.log(`${name} setstate ${state === ovConst.states.away ? "away" : "online"}`);
    context.connect.SendDataToServer({ CMD: CMD.cs_set_state, Data: `${ovConst.SessionID}\r${state}` });
    send("changeOwnState", [state]);
  }

  /** Messages that arrived in the open dialog while the user was away count as read from now on. */
  const comeBack = () => {
    if (markUserBack() && ovConst.isWindowFocused) send("on_mainWindowFocused");
  };
  // The host checks for user activity only every few seconds.
  for (const sign of ["pointermove", "keydown"]) globalThis.addEventListener?.(sign, comeBack, { capture: true });
  // A fullscreen video or a window over the page may have hidden the dialog.
  for (const change of ["fullscreenchange", pageUncovered]) {
    globalThis.addEventListener?.(change, () => recheckReadState(root), { capture: true });
  }

  return {
    [CMD.ec_get_server_list]: (servers) => send("addServerHostToList", [servers]),
    [CMD.ec_error]: (error) => {
      const handle = root.HostErrors[error.code];
      if (handle) handle(error);
      else send("shortErrorMsg", [error.msg]);
    },

    // The window and the desktop around it
    [CMD.ec_main_window_state]: ({ state, notify }) => {
      const wasVisible = ovConst.mainWindowSate.visible;
      ovConst.isWindowFocused = state.focus;
      ovConst.mainWindowSate = state;
      if (wasVisible && !state.visible) send("mainWindowHidden");
      if (notify && state.focus) send("on_mainWindowFocused");
    },
    [CMD.ec_enter_to_idle]: () => {
      markUserAway();
      setState(ovConst.states.away, "ec_enter_to_idle");
    },
    [CMD.ec_quit_from_idle]: () => {
      comeBack();
      setState(ovConst.states.online, "ec_quit_from_idle");
    },
    [CMD.ec_open_dialog]: ({ itemID }) => {
      if (!itemID) return;
      noteUserAction();
      const dialog = readDialogId(itemID);
      if (dialog?.type === "UIN") {
        // The notification may be about a person who isn't in the list of dialogs.
        send("OpenPrivate", [dialog.id]);
      } else if (dialog && !dialogName(root, itemID)) {
        // What the user types next is meant for that conference, not for the dialog in view.
        disableConversationInput();
        toast(text("conf.notIn"), "error");
        return;
      } else {
        send("selectDialog", [itemID, true]);
      }
      send("showNewest", [itemID]);
    },
    [CMD.ec_open_local_kanban]: (url) => {
      send("selectDialog", ["Kanban"]);
      send("openKanbanUrl", [url]);
    },
    [CMD.ec_open_local_forum]: (url) => {
      send("openForumUrl", [url]);
      send("selectDialog", ["Forum"]);
    },

    // Updates and plugins
    [CMD.ec_download_update]: (server) => {
      // The server requires the update for a login, and may close the connection now.
      session.change("out");
      send("hidelockInterface", ["all"]);
      send("hideLogin");
      send("hideAllErrors");
      console.log("Start updating!");
      send("DownloadClientUpdate", [server]);
    },
    [CMD.ec_update_downloaded]: (update) => send("updateDownloaded", [update]),
    [CMD.ec_plugin_msg]: (envelope) => send("pluginClient.envelope", [envelope]),

    // Downloads
    [CMD.ec_file_download_start]: (transfer) => send("on_file_download_start", transfer),
    [CMD.ec_file_download_progress]: (progress) => send("on_file_download_progress", [progress]),
    [CMD.ec_file_download_complete]: (path) => send("on_file_download_complete", [path]),
    [CMD.ec_file_download_aborted]: (rayID) => send("on_file_download_aborted", [rayID]),
    [CMD.ec_file_download_file_not_found]: (url) => send("on_file_download_file_not_found", [url]),
    [CMD.ec_bundlefiles_downloaded]: ({ BundleID, Root }) => onBundleDownloaded(BundleID, Root),

    // Uploads
    [CMD.ec_file_upload_prepare_start]: (file) => send("on_file_upload_prepare_start", [file]),
    [CMD.ec_file_upload_prepare_progress]: (progress) => send("on_file_upload_prepare_progress", [progress]),
    [CMD.ec_file_check_exist]: (file) => send("on_file_check_exist", [file]),
    [CMD.ec_file_upload_start]: (file) => send("on_file_upload_start", [file]),
    [CMD.ec_file_upload_progress]: (progress) => send("on_file_upload_progress", [progress]),
    [CMD.ec_file_upload_complete]: (file) => send("on_file_upload_complete", [file]),
    [CMD.ec_file_upload_aborted]: (file) => send("on_file_upload_aborted", [file]),
    [CMD.ec_file_upload_error]: (error) => send("on_file_upload_error", [error]),

    // Direct file transfers between users
    [CMD.ec_file_direct_upload_start]: (transfer) => send("on_file_direct_upload_wait_accept", [transfer]),
    [CMD.ec_file_direct_upload_progress]: (progress) => send("on_file_direct_upload_progress", [progress]),
    [CMD.ec_file_direct_upload_complete]: (transfer) => send("on_file_direct_upload_complete", [transfer]),
    [CMD.ec_file_direct_receive_client_disconnected]: ({ UIN, allOK, files }) =>
      send("on_file_direct_receive_client_disconnected", [Number(UIN), allOK, files]),
  };
}
