import type { Numeric } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { PlainRecord } from "../../../modules/ovtools/ovService/base/data.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { isLookingAt } from "../looking.ts";
import { ovConst } from "../ovConst.ts";
import { wholeNumber } from "./messageFields.ts";
import type { OVPrivatesList } from "./ovPrivatesList.ts";
import { dialogFields, type HeldPrivate, userFields } from "./privateDialog.ts";
import type { OpenedCallback } from "./records.ts";
import { isHistoryWanted } from "./wantedHistory.ts";

declare module "../../../modules/ovtools/other/commands.ts" {
  interface ServerAnswers {
    /** How far the partner has received and read the own messages. */
    [CMD.cs_private_get_dialog_msg_states]: { UIN?: Numeric; IDMsgGot?: Numeric; IDMsgRead?: Numeric };
  }
}

interface PrivateOpening {
  open(uin: Numeric, opened?: OpenedCallback): void;
  /** The server grants the dialog that was asked for. */
  grant(grant: PlainRecord): void;
  loadOlder(uin: Numeric): void;
  /** The connection is back: the open dialog is read on, and gets the page that it may still be waiting for. */
  resume(): void;
}

/** The way of a private dialog into the chat window. */
export function privateOpening(list: OVPrivatesList): PrivateOpening {
  const { root } = list;
  const callbacks = new Map<number, OpenedCallback[]>();
  /** Whose dialogs the server was asked for, each with what was in view when the user wanted it; nothing for earlier ones. */
  const asked = new Map<number, string | undefined>();

  function open(uin: Numeric, opened?: OpenedCallback): void {
    if (ovService.IM(uin)) return;
    if (opened) {
      const others = waitingFor(Number(uin)).filter(
        ({ replaceTag }) => !replaceTag || replaceTag !== opened.replaceTag,
      );
      callbacks.set(Number(uin), [...others, opened]);
    }
    const dialog = list.get(uin);
    if (dialog?.isOpen) {
      show(dialog);
      return;
    }
    for (const earlier of asked.keys()) asked.set(earlier, undefined);
    asked.set(Number(uin), root.GetChatTypeID());
    root.SendCMDToServer([CMD.cs_private_request, ovConst.SessionID, uin, ovConst.Lang]);
  }

  /** Who has gone on to another dialog meanwhile may be writing there: a late answer must not take him away from it. */
  function isStillWanted(uin: number): boolean {
    if (!asked.has(uin)) return true;
    const before = asked.get(uin);
    const now = root.GetChatTypeID();
    asked.delete(uin);
    return before !== undefined && (before === now || !/^UI[ND]-\d/.test(now));
  }

  function waitingFor(uin: number): OpenedCallback[] {
    return (callbacks.get(uin) ?? []).filter(({ expiresAt = Number.POSITIVE_INFINITY }) => expiresAt > Date.now());
  }

  function grant(source: PlainRecord): void {
    const UIN = wholeNumber(source.UIN);
    if (UIN === undefined || ovService.IM(UIN)) return;
    const wasOpen = list.get(UIN)?.isOpen;
    const isNew = list.merge({
      ...dialogFields(source),
      ...userFields(root.$broadcast("getUserSmallInfo", [UIN])),
      UIN,
    });
    const dialog = list.get(UIN) as HeldPrivate;
    if (isNew) {
      list.historyDialogs.addOrUpdateUser(dialog.info, ovService.formatDate(new Date(), "dd.mm.yyyy.hh.nn.ss"));
      list.messages.release(UIN);
    }
    if (!isStillWanted(UIN)) return;
    if (dialog.info.DisplayName) {
      show(dialog);
    } else {
      const named = ([user]: { DisplayName?: string }[]) => {
        dialog.info.DisplayName = user?.DisplayName ?? "";
        if (list.get(UIN) === dialog) show(dialog);
      };
      root.$broadcast("getInfoByUserUINs", [String(UIN), named, ovConst.UserInfo.hasInvite]);
    }
    if (source.HelloMsg && !wasOpen) root.$broadcast("addCustomMSG", [{ UIN, Text: String(source.HelloMsg) }]);
  }

  function show(dialog: HeldPrivate): void {
    const { info } = dialog;
    const { UIN } = info;
    dialog.isOpen = true;
    if (!list.isCurrent(UIN)) {
      askMarks(dialog);
      root.SetPrivate(UIN);
      tellHost(CMD.ce_hide_notify);
    }
    root.needFoto = Boolean(info.Avatar);
    root.$broadcast("setChatViewAndTools", [
      {
        frame: "ChatFrame",
        params: `UIN-${UIN}`,
        tool: "PrivateInfo",
        fillArgs: [info.DisplayName, ""],
      },
    ]);
    loadFirst(dialog);
    const [next, ...others] = waitingFor(UIN);
    callbacks.set(UIN, others);
    next?.();
  }

  function askMarks({ info }: HeldPrivate): void {
    root.SendCMDToServer([
      CMD.cs_private_get_dialog_msg_states,
      ovConst.SessionID,
      info.UIN,
      ({ UIN = info.UIN, IDMsgGot, IDMsgRead }) => {
        list.setMyMsg(UIN, wholeNumber(IDMsgGot) ?? 0, false);
        list.setMyMsg(UIN, wholeNumber(IDMsgRead) ?? 0, true);
        root.$broadcast("updateMessagesState", [Number(UIN)]);
      },
    ]);
  }

  function loadFirst({ messages }: HeldPrivate): void {
    messages.show(isHistoryWanted("UIN"));
  }

  return {
    open,
    grant,
    resume() {
      asked.clear();
      const current = list.all().find(({ info }) => list.isCurrent(info.UIN));
      if (!current) return;
      if (isLookingAt(root, root.GetChatTypeID())) list.readToEnd(current.info.UIN);
      loadFirst(current);
    },
    loadOlder(uin) {
      const dialog = list.get(uin);
      if (dialog) dialog.messages.loadOlder(true, isHistoryWanted("UIN"));
      else root.$broadcast("syncHistoryDone", [`UIN-${uin}`]);
    },
  };
}
