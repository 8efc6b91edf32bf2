/** What the server tells of calls, and of conferences with sound or picture. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { ovMediaSession } from "../../../modules/ovtools/media/mediaSession.ts";
import {
  bodyOf,
  flag,
  listOf,
  name,
  number,
  optional,
  optionalNumber,
  raw,
  readRecord,
  recordOf,
  text,
} from "../../../modules/ovtools/other/fields.ts";
import { isObject } from "../../../modules/ovtools/ovService/base/data.ts";

/** The relay for those who can't reach each other. The credential belongs in no log. */
const relay = { TURNPort: optionalNumber, UserName: optional(text), Credential: optional(text) };

/** A description or a candidate. Most servers pass on the JSON text as it was sent, some what it says. */
const json = (value: unknown) => (isObject(value) ? JSON.stringify(value) : text(value));

/** A step of a one-to-one call: the other user, and the server's name for the call, a number or a text. */
const step = { UIN: number, MID: text };
const readCall = recordOf({
  ...step,
  CallType: number,
  Nick: optional(name),
  ScreenID: optional(text),
  ...relay,
});
const readCallEnd = recordOf({ ...step, ErrorNum: optionalNumber, ErrorDesc: optional(text) });
/** It ends the call that is under way, whatever it says. */
const readCallError = recordOf({ ErrorNum: optionalNumber, ErrorDesc: optional(name) });

/** Connections have numbers or texts as their names, which are only compared. */
const connection = text;
/** The conference that the user is in needn't be named. */
const conference = (value: unknown): number => number(value) || Number(ovMediaSession.current()?.id ?? 0);
const participant = {
  UIN: number,
  CID: connection,
  /** Only an express "false" says that the microphone is off. */
  Audio: (value: unknown) => flag(value ?? true),
  Video: flag,
  Creator: flag,
};

/** What a member tells the others: one of the state codes, or an action of a webinar. */
const readNews = recordOf({
  UID: number,
  UIN: number,
  CID: connection,
  cmd: text,
  /** The member whose large picture is wanted, or no longer. */
  Target: optionalNumber,
  mid: optional(text),

  /** "webinar" for an action. */
  scope: optional(text),
  ver: optionalNumber,
  action: optional(text),
  actionId: optional(text),
  ts: optionalNumber,
  payload: (value: unknown) => readRecord(value) ?? {},
});

export const mediaMessages = {
  [CMD.sc_media_call]: readCall,
  [CMD.sc_media_call_start_ok]: readCall,
  [CMD.sc_media_call_accept]: readCall,
  [CMD.sc_media_call_reject]: readCallEnd,
  [CMD.sc_media_call_close]: readCallEnd,
  [CMD.sc_media_call_error]: readCallError,
  [CMD.sc_media_call_busy]: readCallEnd,
  [CMD.sc_media_incoming_call_missed]: readCallEnd,
  [CMD.sc_media_incoming_call_accepted_by_another_cid]: recordOf({}),
  [CMD.sc_media_ready]: recordOf(step),
  [CMD.sc_media_offer]: recordOf({ ...step, SDP: json }),
  [CMD.sc_media_answer]: recordOf({ ...step, SDP: json }),
  [CMD.sc_media_ice_candidate]: recordOf({ ...step, CANDIDATE: json }),
  [CMD.sc_media_change_settings]: recordOf({ ...step, cmd: text }),

  /** 0 without one, else it runs; `Type` may be left out and is then the state itself. */
  [CMD.sc_conf_status_change]: recordOf({
    UID: number,
    State: number,
    Type: optionalNumber,
    Invoker: optionalNumber,
    CID: optional(connection),
    Data: raw,
  }),
  /** Signalling of the media service. */
  [CMD.sc_media_conf]: recordOf({ UID: conference, cmd: text, Data: (value: unknown) => readRecord(value) ?? {} }),
  [CMD.sc_media_conf_join]: recordOf({
    UID: optionalNumber,
    IPList: raw,
    ...relay,
    ConfMediaType: optionalNumber,
    Type: optionalNumber,
    State: optionalNumber,
    Invoker: optionalNumber,
    Share: optional(flag),
  }),
  [CMD.sc_media_conf_user_list]: recordOf({ Users: listOf(bodyOf(participant)) }),
  [CMD.sc_media_conf_user_joined]: recordOf({ ...participant, UID: conference }),
  [CMD.sc_media_conf_leave]: recordOf({ UID: conference, UIN: number, CID: connection }),
  [CMD.sc_media_conf_broadcast]: readNews,
};
