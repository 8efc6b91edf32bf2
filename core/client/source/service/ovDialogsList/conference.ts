import type { ConferenceRecord } from "../serverMessages/dialogs.ts";
import type { UserRecord } from "../serverMessages/people.ts";
import type { Conference, ConferenceMember } from "./records.ts";
import type { Timeline } from "./timeline.ts";

/** The model of a text conference. */
export interface ConferenceEntry {
  /** Other units get copies of this. */
  readonly info: Conference;
  readonly messages: Timeline;
  /** By user number. A conference may include the whole organisation. */
  readonly members: Map<number, ConferenceMember>;
  /** Whether the server has listed it in this session. */
  isConfirmed: boolean;
  /** Whether the server has a read mark of the user. */
  isMarked: boolean;
}

/** Reads the server's record of a joined conference. Omits missing marks: 0, and for the read mark also -1. */
export function conferenceFields(source: ConferenceRecord): Partial<Conference> {
  const { UserListCRC32: _, OpenNow: __, IDMsgGot, IDMsgRead = 0, ...fields } = source;
  return {
    ...(fields as Partial<Conference>),
    ...(IDMsgGot && { IDMsgGot }),
    ...(IDMsgRead > 0 && { IDMsgRead }),
  };
}

/** Without a read mark, the messages that were received count as read. If that is unknown, all do. */
export function newConference(fields: Partial<Conference> & { UID: number }): Conference {
  const { ConvID = 0, IDMsgGot = ConvID } = fields;
  return {
    ConfName: "",
    ConfTopic: "",
    ConfType: 1,
    State: 0,
    ConvID,
    IDMsgGot,
    IDMsgRead: IDMsgGot < 0 ? ConvID : IDMsgGot,
    onlineCount: 0,
    ...fields,
  };
}

export function memberFrom(user: UserRecord): ConferenceMember {
  return { ...user, id: String(user.UIN), DisplayName: user.DisplayName || user.Nick || "" };
}
