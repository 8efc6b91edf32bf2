import type { CommandRows } from "./rows.ts";

/** Calls and media conferences. */
export const mediaRows = {
  // One-to-one calls
  cs_media_call: "UIN=1 CallType=2 ClientType=3 ScreenID=4",
  cs_media_call_accept: "UIN=1 CallType=2 MID=3 ClientType=4",
  cs_media_call_reject: "UIN=1 State=2 MID=3",
  cs_media_ready: "UIN=1 MID=2",
  cs_media_call_close: "UIN=1 MID=2",
  cs_media_call_error: "UIN=1 MID=2 Type=3 ErrorNum=4 ErrorDesc=5",
  cs_media_change_settings: "UIN=1 MID=2 cmd=3",
  cs_media_busy: "UIN=1 Type=2 MID=3 ClientTypeCaller=4 ClientTypeReceiver=5",
  cs_media_offer: "UIN=1 MID=2 SDP=3",
  cs_media_answer: "UIN=1 MID=2 SDP=3",
  cs_media_ice_candidate: "UIN=1 MID=2 CANDIDATE=3",
  cs_media_exit_from_mid: "MID=1",

  // Media conferences
  cs_create_media_conf: "UID=1 Type=2",
  cs_media_conf: "1",
  cs_media_conf_join: "UID=1",
  cs_media_conf_leave: "UID=1",
  cs_media_conf_close: "UID=1",
  cs_get_media_conf_user_list: "UID=1",
  cs_media_conf_broadcast: "1",
} satisfies CommandRows;
