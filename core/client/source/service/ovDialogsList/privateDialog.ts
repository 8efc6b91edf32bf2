import type { PlainRecord } from "../../../modules/ovtools/ovService/base/data.ts";
import { ovConst } from "../ovConst.ts";
import { readDialog } from "../serverMessages/dialogs.ts";
import type { UserRecord } from "../serverMessages/people.ts";
import type { PrivateDialog, UserProfile } from "./records.ts";
import type { Timeline } from "./timeline.ts";

/** The model of a private dialog. */
export interface PrivateEntry {
  /** Other units get copies of this. */
  readonly info: PrivateDialog;
  readonly messages: Timeline;
  /** Whether it was opened since the list was loaded. */
  isOpen: boolean;
  profile: UserProfile;
}

export type DialogFields = Partial<PrivateDialog> & Partial<PrivateDialog["myMsg"]> & { State?: number };

/** Reads the fields of a dialog from a record of the server, the user directory or the profile. */
export function dialogFields(source: PlainRecord): DialogFields {
  const { dtUTC: _, HelloMsg: __, ...fields } = readDialog(source);
  const marks = source.myMsg as PlainRecord | undefined;
  return { ...(marks && dialogFields(marks)), ...(fields as DialogFields) };
}

/**
 * Updates a dialog. Indexes never decrease, because a newer message or read mark may have arrived before this record.
 */
export function mergeDialog(info: PrivateDialog, fields: DialogFields): void {
  const { IDMyMsgGot = 0, IDMyMsgRead = 0, State: _state, ...rest } = fields;
  const { IDMsgLast, IDMsgGot, IDMsgRead, MsgType, MsgCut, Speaker, dt } = info;
  const isOlder = rest.IDMsgLast !== undefined && rest.IDMsgLast < IDMsgLast;
  Object.assign(info, rest, isOlder && { MsgType, MsgCut, Speaker, dt });
  info.DisplayName ||= info.Nick ?? "";
  info.IDMsgLast = Math.max(info.IDMsgLast, IDMsgLast);
  info.IDMsgGot = Math.min(Math.max(info.IDMsgGot, IDMsgGot), info.IDMsgLast);
  info.IDMsgRead = Math.max(info.IDMsgRead, IDMsgRead);
  info.myMsg = {
    IDMyMsgGot: Math.max(info.myMsg.IDMyMsgGot, IDMyMsgGot),
    IDMyMsgRead: Math.max(info.myMsg.IDMyMsgRead, IDMyMsgRead),
  };
}

export function newDialog(fields: DialogFields & { UIN: number }): PrivateDialog {
  const info: PrivateDialog = {
    UIN: fields.UIN,
    DisplayName: "",
    ChangeID: -1,
    onlineState: ovConst.states.offline,
    IDMsgLast: 0,
    IDMsgGot: 0,
    IDMsgRead: 0,
    myMsg: { IDMyMsgGot: 0, IDMyMsgRead: 0 },
  };
  mergeDialog(info, { ...fields, IDMsgLast: fields.IDMsgLast || fields.IDMsgGot || 0 });
  return info;
}

export function copyOf(info: PrivateDialog): PrivateDialog {
  return { ...info, myMsg: { ...info.myMsg } };
}

/** Returns the fields that the user directory has for a person, or none for an unknown one. */
export function userFields(user: UserRecord | null | undefined): DialogFields {
  return user?.ChangeID === undefined ? {} : dialogFields({ ...user });
}
