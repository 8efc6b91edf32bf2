import { CMD } from "../../../modules/cmd/cmd.ts";
import { serverTimeoutMs } from "../../../modules/cmd/serverTimeout.ts";
import { tellHost, within } from "../../../modules/ovtools/other/askHost.ts";
import type { PlainRecord } from "../../../modules/ovtools/ovService/base/data.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { text } from "../../ui/texts.ts";
import { ovConst } from "../ovConst.ts";
import type { ServerMessages } from "../serverMessages/index.ts";
import type { UserRecord } from "../serverMessages/people.ts";
import type { OVPrivatesList } from "./ovPrivatesList.ts";
import { type DialogFields, dialogFields, userFields } from "./privateDialog.ts";
import type { PrivateDialog } from "./records.ts";
import { StoredDialogs } from "./storedDialogs.ts";

/** The dialogs in the order of their creation. */
interface DialogList {
  version: number;
  entries: PlainRecord[];
  isStored: boolean;
}

interface PrivateListLoader {
  /** Sets the version of the server's list. */
  setDialogIdx(index: number): void;
  /** Returns true when the list is loaded or has timed out, and false if the session has ended. */
  load(): Promise<boolean>;
  /** Schedules a write of the changed dialog. `index` is the version of the server's list that came with the change. */
  save(uin: number, index?: number): void;
}

/**
 * Loads the private dialogs at every login: from the profile if the server's list hasn't changed, otherwise from the
 * server.
 */
export function privateListLoader(list: OVPrivatesList): PrivateListLoader {
  const { root } = list;
  const stored = new StoredDialogs(list);
  let version = 0;

  function setVersion(index: number): void {
    version = index;
    ovConst.UserInfo.PvDlgIdx = index;
  }

  async function load(): Promise<boolean> {
    const session = ovConst.SessionID;
    // After a reconnect only the server's list shows what was missed.
    const isRestored = list.all().length > 0;
    const loadList = async (): Promise<boolean> => {
      const dialogs = (!isRestored && (await loadStored())) || (await loadFromServer(session));
      if (dialogs && ovConst.SessionID === session) applyList(dialogs, isRestored);
      return dialogs !== undefined;
    };
    const isLoaded = await within(serverTimeoutMs, loadList());
    if (ovConst.SessionID !== session) return false;
    if (!isLoaded) {
      console.error("The list of private dialogs did not come yet; dialogs appear as people write");
      // The server may have refused the request, so it is repeated.
      void loadList();
    }
    return true;
  }

  async function loadStored(): Promise<DialogList | undefined> {
    const expected = ovConst.UserInfo.PvDlgIdx || version;
    if (expected) version = expected;
    const entries = await stored.load(expected);
    return entries && { version: expected, entries, isStored: true };
  }

  async function loadFromServer(session: string): Promise<DialogList | undefined> {
    const { DlgIdx, Data } = await new Promise<ServerMessages[typeof CMD.sc_private_dialogs]>((resolve) => {
      root.SendCMDToServer([CMD.cs_get_private_dialogs, session, resolve]);
    });
    if (!Data) return undefined;
    const users = Data.length ? await findUsers(Data.map(({ UIN }) => UIN ?? 0)) : [];
    for (const { UIN, ChangeID } of users) {
      if (ChangeID === undefined) console.error(`Can't find user on server from dialogs list: ${UIN}`);
    }
    const entries = Data.toReversed().map((entry) =>
      // Converted to local time, as in new messages.
      entry.dt === undefined ? entry : { ...entry, dt: ovService.utcTime(entry) },
    );
    return { version: DlgIdx ?? 0, entries, isStored: false };
  }

  function findUsers(uins: number[]): Promise<UserRecord[]> {
    return new Promise((resolve) => {
      root.$broadcast("getInfoByUserUINs", [uins, resolve, ovConst.UserInfo.hasInvite]);
    });
  }

  function applyList(dialogs: DialogList, isRestored: boolean): void {
    for (const dialog of list.all()) dialog.isOpen = false;
    const isShorter = ({ UIN, IDMsgLast }: DialogFields) => list.get(UIN)?.messages.wasLonger(IDMsgLast);
    if (isRestored && dialogs.entries.some((entry) => isShorter(dialogFields(entry)))) list.renumber();
    let unread = 0;
    for (const entry of dialogs.entries) unread += applyEntry(entry, isRestored);
    if (unread) root.$broadcast("showNotifyMessage", [true, `${text("dialogs.unread")}${unread}`, "", false]);
    setVersion(dialogs.version);
    if (!dialogs.isStored)
      stored.replace(
        dialogs.entries.map(({ UIN }) => Number(UIN)),
        version,
      );
    root.$broadcast("sortDialogsList");
  }

  /** Returns the number of unread messages in the dialog. */
  function applyEntry(entry: PlainRecord, isRestored: boolean): number {
    const user = userFields(root.$broadcast("getUserSmallInfo", [Number(entry.UIN)]));
    const { UIN, onlineState: _state, State: _server, ...fields } = { ...dialogFields(entry), ...user };
    if (UIN === undefined || list.isClosed(UIN, fields.IDMsgLast)) return 0;
    const wasRead = list.getReadIdx(UIN);
    const isNew = list.merge({ ...fields, UIN });
    const dialog = list.get(UIN);
    if (!dialog) return 0;
    const { IDMsgLast, IDMsgRead } = dialog.info;
    // The messages were read on another computer in the meantime.
    if (isRestored && IDMsgRead > wasRead && IDMsgRead >= IDMsgLast) tellHost(CMD.ce_hide_notify, `UIN-${UIN}`);
    acknowledge(dialog.info, fields);
    if (isNew) list.messages.release(UIN);
    else if (isRestored) dialog.messages.catchUp(dialog.info.IDMsgLast);
    if (isRestored && list.isCurrent(UIN)) root.$broadcast("updateMessagesState", [UIN]);
    return Math.max(IDMsgLast - IDMsgRead, 0);
  }

  /**
   * Acknowledges the listed messages as received, and repeats a read mark that may have been lost with the connection.
   */
  function acknowledge(info: PrivateDialog, { IDMsgGot = 0, IDMsgRead = 0 }: DialogFields): void {
    const { UIN, IDMsgLast } = info;
    info.IDMsgGot = IDMsgLast;
    if (IDMsgGot < IDMsgLast) root.SendCMDToServer([CMD.cs_private_msg_got, ovConst.SessionID, UIN, IDMsgLast]);
    if (IDMsgRead < info.IDMsgRead) list.sendReadMark(info);
  }

  return {
    setDialogIdx(index) {
      version = index;
      stored.forget();
    },
    load,
    save(uin, index = version) {
      // If the server's list is more than one version ahead, other clients have changed it as well. With the old
      // version, the next login loads it from the server.
      setVersion((index > version + 1 ? version : index) || version + 1);
      stored.change(uin, version);
    },
  };
}
