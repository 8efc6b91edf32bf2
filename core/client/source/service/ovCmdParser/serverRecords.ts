import type { Numeric } from "../../../modules/cmd/channelRecords.ts";
import type { PlainRecord } from "../../../modules/ovtools/ovService/base/data.ts";

/** Records of the server that the hub itself reads or makes. Numbers may arrive as their decimal text. */

/** What the user directory holds of a user. */
export interface UserRecord {
  UIN: number;
  /** Missing in some answers, which then bring `Nick`. */
  DisplayName?: string;
  Nick?: string;
  /** Checksum of the picture, 0 without one. */
  Avatar?: number;
  Sex?: number;
  /** -1 for a deleted user. */
  ChangeID?: number;
  TeamLead?: boolean;
  onlineState?: number;
}

/** A text conference that the user has joined. */
export interface ConferenceRecord extends PlainRecord {
  UID: number;
  /** State of its voice or video conference. */
  State: number;
  UserListCRC32?: Numeric;
}

/** The members of a conference: their numbers joined by ",", or ranges of them ("5-7,9"). */
export interface MemberList {
  UID: number;
  UserListCRC32: Numeric;
  UINS: string;
  Ranges?: string;
}

/** A message was received or read, and with it every earlier one of its dialog. */
export interface PrivateMark {
  UIN: number;
  ID: number;
  /** The user read it himself, here or in another client of his. */
  iRead?: boolean;
}

/** Another chat server, which this one names to its clients. */
export interface NamedServer {
  IP1: string;
  Port1: Numeric;
  ServName?: string;
  Pass?: string;
  IP2?: string;
  Port2?: Numeric;
  /** They are to change to it at once. */
  Immediately?: Numeric | boolean;
}

export interface ServerError {
  ErrNum: number;
  Params: unknown[];
  HWID?: string;
  PortNode?: Numeric;
  HTTPS?: boolean;
  PortFTP?: Numeric;
}
