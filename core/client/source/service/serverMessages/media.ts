/** Messages of the server about calls and media conferences. */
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

/** The TURN relay, for clients that can't connect to each other directly. Never log the credential. */
const relay = { TURNPort: optionalNumber, UserName: optional(text), Credential: optional(text) };

/** A session description or ICE candidate. Most servers pass on the JSON text as it was sent, some a parsed object. */
const json = (value: unknown) => (isObject(value) ? JSON.stringify(value) : text(value));

/** A step of a one-to-one call. `MID` is the server's id of the call, a number or a text. */
const step = { UIN: number, MID: text };
const readCall = recordOf({
  ...step,
  CallType: number,
  Nick: optional(name),
  ScreenID: optional(text),
  ...relay,
});
const readCallEnd = recordOf({ ...step, ErrorNum: optionalNumber, ErrorDesc: optional(text) });
/** Ends the current call, for any error. */
const readCallError = recordOf({ ErrorNum: optionalNumber, ErrorDesc: optional(name) });

/** Connection ids may be numbers or texts. They are only compared. */
const connection = text;
/** If the number is missing, the message is about the conference that the user is in. */
const conference = (value: unknown): number => number(value) || Number(ovMediaSession.current()?.id ?? 0);
const participant = {
  UIN: number,
  CID: connection,
  /** The microphone counts as on unless the value is explicitly false. */
  Audio: (value: unknown) => flag(value ?? true),
  Video: flag,
  Creator: flag,
};

/** A broadcast of a member to the others: a state code, or an action of a webinar. */
const readBroadcast = recordOf({
  UID: number,
  UIN: number,
  CID: connection,
  cmd: text,
  /** The member whose large picture the sender wants, or no longer wants. */
  Target: optionalNumber,
  mid: optional(text),

  /** "webinar" for webinar actions. */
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

  /** `State` is 0 if no conference is running. If `Type` is missing, `State` is also the type. */
  [CMD.sc_conf_status_change]: recordOf({
    UID: number,
    State: number,
    Type: optionalNumber,
    Invoker: optionalNumber,
    CID: optional(connection),
    Data: raw,
  }),
  /** Signalling messages of the media service. */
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
  [CMD.sc_media_conf_broadcast]: readBroadcast,
};
