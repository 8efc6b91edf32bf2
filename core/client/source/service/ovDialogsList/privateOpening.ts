import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { awaitResult } from "../../ui/keyboardFocus.ts";
import { text } from "../../ui/texts.ts";
import { ovConst } from "../ovConst.ts";
import type { ServerMessages } from "../serverMessages/index.ts";
import type { UserRecord } from "../serverMessages/people.ts";
import { isReadingNewest, openOrOffer } from "../userAttention.ts";
import { isHistoryEnabled } from "./historySetting.ts";
import type { OVPrivatesList } from "./ovPrivatesList.ts";
import { type DialogFields, dialogFields, type PrivateEntry, userFields } from "./privateDialog.ts";
import type { OpenedCallback } from "./records.ts";

/** A request for a private dialog. The server answers those for the same person in order. */
interface Request {
  /** False if the user has closed the dialog in the meantime. */
  isWanted: boolean;
  /**
   * The dialog that was open at the time of the request. The requested one only opens if that hasn't changed. Undefined
   * if it opened immediately, or is only added to the list.
   */
  previousDialog: string | undefined;
}

type Grant = ServerMessages[typeof CMD.sc_grant_private_access];

interface PrivateOpening {
  /**
   * Called when the user opens a dialog. It opens immediately, so that what they type next goes to the right person.
   */
  open(uin: number, opened?: OpenedCallback): void;
  /** Adds the dialog to the list without opening it. */
  add(uin: number): void;
  /** Called when the server grants a dialog, requested or not. */
  grant(grant: Grant): void;
  /** Called when the user closes the dialog. */
  close(uin: number): void;
  loadOlder(uin: number): void;
  /** Called when the server refuses something, which may be a pending dialog. The user can then request it again. */
  forgetPendingRequests(): void;
  /** Called when a session begins. Requests of the previous one won't be answered. */
  restart(): void;
  /** Called after a reconnect. Marks the open dialog as read, and repeats its pending requests. */
  resume(): void;
}

/** Requests private dialogs from the server, and opens them in the chat window. */
export function privateOpening(list: OVPrivatesList): PrivateOpening {
  const { root } = list;
  const callbacks = new Map<number, OpenedCallback[]>();
  const pending = new Map<number, Request[]>();
  /** People whose dialog was requested in the previous session, without a response. */
  let unanswered: ReadonlySet<number> = new Set();

  function requestDialog(uin: number, previousDialog?: string): void {
    const requests = pending.get(uin) ?? [];
    if (requests.at(-1)?.isWanted) return;
    pending.set(uin, [...requests, { isWanted: true, previousDialog }]);
    root.SendCMDToServer([CMD.cs_private_request, ovConst.SessionID, uin, ovConst.Lang]);
  }

  function open(uin: number, opened?: OpenedCallback): void {
    if (ovService.IM(uin)) return;
    if (opened) {
      const others = pendingCallbacks(uin).filter(({ replaceTag }) => !replaceTag || replaceTag !== opened.replaceTag);
      callbacks.set(uin, [...others, opened]);
    }
    // Without the right to open dialogs, the user has to wait for the server.
    const opensImmediately = list.hasPrivate(uin) || ovService.checkRights(CMD.RS.QPrivateOpen);
    if (!list.get(uin)?.isOpen) requestDialog(uin, opensImmediately ? undefined : root.GetChatTypeID());
    if (opensImmediately) show(list.get(uin) ?? addOrUpdate({ UIN: uin }));
    else awaitResult();
  }

  /** Returns the callbacks that wait for this dialog to open, without the expired ones. */
  function pendingCallbacks(uin: number): OpenedCallback[] {
    return (callbacks.get(uin) ?? []).filter(({ expiresAt = Number.POSITIVE_INFINITY }) => expiresAt > Date.now());
  }

  /** Adds the dialog to the list, or updates it. */
  function addOrUpdate(fields: DialogFields & { UIN: number }): PrivateEntry {
    const { UIN } = fields;
    const isNew = list.merge({ ...fields, ...userFields(root.$broadcast("getUserSmallInfo", [UIN])), UIN });
    const dialog = list.get(UIN) as PrivateEntry;
    if (isNew) {
      list.historyDialogs.addOrUpdateUser(dialog.info, ovService.formatDate(new Date(), "dd.mm.yyyy.hh.nn.ss"));
      list.messages.release(UIN);
    }
    return dialog;
  }

  function grant(source: Grant): void {
    const { UIN, HelloMsg } = source;
    if (UIN === undefined || ovService.IM(UIN)) return;
    const request = pending.get(UIN)?.shift();
    if (request && !request.isWanted) return;
    const wasOpen = !request && list.get(UIN)?.isOpen;
    const dialog = addOrUpdate({ ...dialogFields(source), UIN });
    if (!dialog.info.DisplayName) loadName(dialog);
    const inFront = root.GetChatTypeID();
    if (list.isCurrent(UIN)) isReadingNewest(root, inFront) && list.readToEnd(UIN);
    else if (!request) {
      const cardText = text("news.goOn", dialog.info.DisplayName || String(UIN));
      openOrOffer(root, { kind: "dialog", target: `UIN-${UIN}`, text: cardText, open: () => show(dialog) });
    } else if (request.previousDialog === inFront) show(dialog);
    if (HelloMsg && !wasOpen) root.$broadcast("addCustomMSG", [{ UIN, Text: HelloMsg }]);
  }

  function loadName(dialog: PrivateEntry): void {
    const { UIN } = dialog.info;
    const onUser = ([user]: UserRecord[]) => {
      if (user?.DisplayName && list.get(UIN) === dialog) list.merge({ ...userFields(user), UIN });
    };
    root.$broadcast("getInfoByUserUINs", [UIN, onUser, ovConst.UserInfo.hasInvite]);
  }

  function show(dialog: PrivateEntry): void {
    const { info } = dialog;
    const { UIN } = info;
    // Read before the dialog is opened, which marks it as read.
    const unread = info.IDMsgLast - info.IDMsgRead;
    dialog.isOpen = true;
    if (!list.isCurrent(UIN)) {
      requestMarks(dialog);
      tellHost(CMD.ce_hide_notify);
    }
    root.SetPrivate(UIN);
    root.needFoto = Boolean(info.Avatar);
    root.$broadcast("setChatViewAndTools", [
      {
        frame: "ChatFrame",
        params: `UIN-${UIN}`,
        tool: "PrivateInfo",
        fillArgs: [info.DisplayName || String(UIN), ""],
      },
    ]);
    dialog.messages.show(isHistoryEnabled("UIN"), unread);
    const [next, ...others] = pendingCallbacks(UIN);
    callbacks.set(UIN, others);
    next?.();
  }

  function requestMarks({ info }: PrivateEntry): void {
    root.SendCMDToServer([
      CMD.cs_private_get_dialog_msg_states,
      ovConst.SessionID,
      info.UIN,
      ({ UIN = info.UIN, IDMsgGot = 0, IDMsgRead = 0 }) => {
        list.setMyMsg(UIN, IDMsgGot, false);
        list.setMyMsg(UIN, IDMsgRead, true);
        root.$broadcast("updateMessagesState", [UIN]);
      },
    ]);
  }

  return {
    open,
    add: (uin) => requestDialog(uin),
    grant,
    close(uin) {
      for (const request of pending.get(uin) ?? []) request.isWanted = false;
    },
    forgetPendingRequests() {
      // Requests for dialogs that are already open stay, so that later responses are matched correctly.
      for (const [uin, requests] of pending) {
        pending.set(
          uin,
          requests.filter(({ previousDialog }) => previousDialog === undefined),
        );
      }
    },
    restart() {
      unanswered = new Set([...pending].flatMap(([uin, requests]) => (requests.length ? uin : [])));
      pending.clear();
    },
    resume() {
      const current = list.all().find(({ info }) => list.isCurrent(info.UIN));
      if (!current) return;
      if (unanswered.has(current.info.UIN)) requestDialog(current.info.UIN);
      if (isReadingNewest(root, root.GetChatTypeID())) list.readToEnd(current.info.UIN);
      current.messages.show(isHistoryEnabled("UIN"));
    },
    loadOlder(uin) {
      const dialog = list.get(uin);
      if (dialog) dialog.messages.loadOlder(true);
      else root.$broadcast("syncHistoryDone", [`UIN-${uin}`]);
    },
  };
}
