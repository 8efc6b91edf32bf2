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

/** Reads the server's record of a joined conference. A mark of 0 means that there is none. */
export function conferenceFields(source: ConferenceRecord): Partial<Conference> {
  const { UserListCRC32: _, OpenNow: __, IDMsgGot, IDMsgRead, ...fields } = source;
  return {
    ...(fields as Partial<Conference>),
    ...(IDMsgGot && { IDMsgGot }),
    ...(IDMsgRead && { IDMsgRead }),
  };
}

/** Without read marks, all earlier messages count as read. */
export function newConference(fields: Partial<Conference> & { UID: number }): Conference {
  const ConvID = fields.ConvID ?? 0;
  return {
    ConfName: "",
    ConfTopic: "",
    ConfType: 1,
    State: 0,
    ConvID,
    IDMsgGot: ConvID,
    IDMsgRead: ConvID,
    onlineCount: 0,
    ...fields,
  };
}

export function memberFrom(user: UserRecord): ConferenceMember {
  return { ...user, id: String(user.UIN), DisplayName: user.DisplayName || user.Nick || "" };
}
