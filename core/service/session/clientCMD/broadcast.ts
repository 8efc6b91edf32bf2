import type { CommandRows } from "./rows.ts";

/** Broadcasts, the bulletin board, message templates and geographic positions. */
export const broadcastRows = {
  // Broadcasts
  cs_send_broadcast: "1",
  cs_broadcast_just_readed: "1",
  cs_broadcast_readed_notify: "1",
  cs_get_broadcasts_history: "ActiveState=1 dtFrom=2 dtTo=3",

  // Bulletin board and message templates
  cs_get_bbs: "",
  cs_add_new_bbs: "1",
  cs_get_msgtemplates: "",
  cs_update_msgtemplates: "1",

  // Geographic positions
  cs_get_user_gps_history: "UIN=1 dtUTCStart=2 dtUTCEnd=3 AppType=4",
  cs_get_user_gps_position: "UIN=1",
  cs_geo_position: "Latitude=1 Longitude=2 Error=3",
} satisfies CommandRows;
