import { name } from "../../../modules/ovtools/other/fields.ts";
import type { PlainRecord } from "../../../modules/ovtools/ovService/base/data.ts";
import type { UserRecord } from "../serverMessages/people.ts";
import { wholeNumber } from "./messageFields.ts";
import type { Conference, ConferenceMember } from "./records.ts";
import type { Timeline } from "./timeline.ts";

/** A text conference as its model holds it. */
export interface HeldConference {
  /** What other units get copies of. */
  readonly info: Conference;
  readonly messages: Timeline;
  /** By user number. A conference may have the whole organisation in it. */
  readonly members: Map<number, ConferenceMember>;
  /** The server has named it in this session. */
  isConfirmed: boolean;
}

const numbers = ["UID", "ConfType", "State", "Type", "Invoker", "ConvID", "LastMsgType", "LastSpeaker"] as const;
const texts = ["ConfName", "ConfTopic", "LastMsgCutText", "dtUTCLastMsg"] as const;

/** What the server tells of a conference that the user has joined. */
export function conferenceFields(source: PlainRecord): Partial<Conference> {
  const fields: PlainRecord = {};
  for (const name of numbers) {
    const value = wholeNumber(source[name]);
    if (value !== undefined) fields[name] = value;
  }
  for (const field of texts) if (source[field] !== undefined) fields[field] = name(source[field]);
  if (source.Data !== undefined) fields.Data = source.Data;
  // Whoever has no marks yet begins with what is said from now on.
  for (const name of ["IDMsgGot", "IDMsgRead"]) {
    if (source[name] !== undefined) fields[name] = wholeNumber(source[name]) || (fields.ConvID ?? 0);
  }
  return fields;
}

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
