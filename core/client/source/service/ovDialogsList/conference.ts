import type { ConferenceRecord } from "../serverMessages/dialogs.ts";
import type { UserRecord } from "../serverMessages/people.ts";
import type { Conference, ConferenceMember } from "./records.ts";
import type { Timeline } from "./timeline.ts";

/** A text conference as its model holds it. */
export interface ConferenceEntry {
  /** What other units get copies of. */
  readonly info: Conference;
  readonly messages: Timeline;
  /** By user number. A conference may have the whole organisation in it. */
  readonly members: Map<number, ConferenceMember>;
  /** The server has named it in this session. */
  isConfirmed: boolean;
  /** The server knows how far it was read. */
  isMarked: boolean;
}

/** What the server tells of a conference that the user has joined. A mark of 0 is none. */
export function conferenceFields(source: ConferenceRecord): Partial<Conference> {
  const { UserListCRC32: _, OpenNow: __, IDMsgGot, IDMsgRead, ...fields } = source;
  return {
    ...(fields as Partial<Conference>),
    ...(IDMsgGot && { IDMsgGot }),
    ...(IDMsgRead && { IDMsgRead }),
  };
}

/** Whoever has no marks yet begins with what is said now. */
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
