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

/** What the server has not granted yet. It answers the requests for a person in their order. */
interface Request {
  /** The dialog was not closed since. */
  isWanted: boolean;
  /** The dialog comes into view with the grant, in the place of this one, if that is still there. */
  replaces: string | undefined;
}

type Grant = ServerMessages[typeof CMD.sc_grant_private_access];

interface PrivateOpening {
  /** The user wants the dialog: it comes into view at once, and what he types from now on is for it. */
  open(uin: number, opened?: OpenedCallback): void;
  /** Brings the dialog into the list, not into view. */
  add(uin: number): void;
  /** The server grants a dialog: one that was asked for, or one that it opens itself. */
  grant(grant: Grant): void;
  /** The user has closed the dialog. */
  close(uin: number): void;
  loadOlder(uin: number): void;
  /** The server refuses something, maybe a dialog that the user waits for: he can ask for it again. */
  forgetOrders(): void;
  /** A session begins, and no answer of the one before comes any more. */
  restart(): void;
  /** The connection is back: the open dialog is read on, and gets the page that it may still be waiting for. */
  resume(): void;
}

/** The way of a private dialog into the chat window. */
export function privateOpening(list: OVPrivatesList): PrivateOpening {
  const { root } = list;
  const callbacks = new Map<number, OpenedCallback[]>();
  const asked = new Map<number, Request[]>();
  /** Whom the server was asked for in the session before, without an answer. */
  let lost: ReadonlySet<number> = new Set();

  function ask(uin: number, replaces?: string): void {
    const requests = asked.get(uin) ?? [];
    if (requests.at(-1)?.isWanted) return;
    asked.set(uin, [...requests, { isWanted: true, replaces }]);
    root.SendCMDToServer([CMD.cs_private_request, ovConst.SessionID, uin, ovConst.Lang]);
  }

  function open(uin: number, opened?: OpenedCallback): void {
    if (ovService.IM(uin)) return;
    if (opened) {
      const others = waitingFor(uin).filter(({ replaceTag }) => !replaceTag || replaceTag !== opened.replaceTag);
      callbacks.set(uin, [...others, opened]);
    }
    // Only who may open dialogs gets ahead of the server.
    const isAhead = list.hasPrivate(uin) || ovService.checkRights(CMD.RS.QPrivateOpen);
    if (!list.get(uin)?.isOpen) ask(uin, isAhead ? undefined : root.GetChatTypeID());
    if (isAhead) show(list.get(uin) ?? take({ UIN: uin }));
    else awaitResult();
  }

  function waitingFor(uin: number): OpenedCallback[] {
    return (callbacks.get(uin) ?? []).filter(({ expiresAt = Number.POSITIVE_INFINITY }) => expiresAt > Date.now());
  }

  /** Brings what is known of a dialog into the list. */
  function take(fields: DialogFields & { UIN: number }): PrivateEntry {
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
    const request = asked.get(UIN)?.shift();
    if (request && !request.isWanted) return;
    const wasOpen = !request && list.get(UIN)?.isOpen;
    const dialog = take({ ...dialogFields(source), UIN });
    if (!dialog.info.DisplayName) findName(dialog);
    const inFront = root.GetChatTypeID();
    if (list.isCurrent(UIN)) isReadingNewest(root, inFront) && list.readToEnd(UIN);
    else if (!request)
      openOrOffer(root, () => show(dialog), text("news.goOn", dialog.info.DisplayName || String(UIN)), "dialog");
    else if (request.replaces === inFront) show(dialog);
    if (HelloMsg && !wasOpen) root.$broadcast("addCustomMSG", [{ UIN, Text: HelloMsg }]);
  }

  function findName(dialog: PrivateEntry): void {
    const { UIN } = dialog.info;
    const named = ([user]: UserRecord[]) => {
      if (user?.DisplayName && list.get(UIN) === dialog) list.merge({ ...userFields(user), UIN });
    };
    root.$broadcast("getInfoByUserUINs", [UIN, named, ovConst.UserInfo.hasInvite]);
  }

  function show(dialog: PrivateEntry): void {
    const { info } = dialog;
    const { UIN } = info;
    // Once it is in view it counts as read.
    const unread = info.IDMsgLast - info.IDMsgRead;
    dialog.isOpen = true;
    if (!list.isCurrent(UIN)) {
      askMarks(dialog);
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
    const [next, ...others] = waitingFor(UIN);
    callbacks.set(UIN, others);
    next?.();
  }

  function askMarks({ info }: PrivateEntry): void {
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
    add: (uin) => ask(uin),
    grant,
    close(uin) {
      for (const request of asked.get(uin) ?? []) request.isWanted = false;
    },
    forgetOrders() {
      // Those that are open already keep their place in the order of the grants.
      for (const [uin, requests] of asked) {
        asked.set(
          uin,
          requests.filter(({ replaces }) => replaces === undefined),
        );
      }
    },
    restart() {
      lost = new Set([...asked].flatMap(([uin, requests]) => (requests.length ? uin : [])));
      asked.clear();
    },
    resume() {
      const current = list.all().find(({ info }) => list.isCurrent(info.UIN));
      if (!current) return;
      if (lost.has(current.info.UIN)) ask(current.info.UIN);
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
