import { CMD } from "../core/client/modules/cmd/cmd.ts";
import { answer, type Commands, need } from "./hub.ts";
import type { Store } from "./store.ts";
import { utcText, utcTime } from "./wire.ts";

interface Position {
  time: number;
  latitude: number;
  longitude: number;
  application: string;
}

const right = CMD.RS.QAllowViewUserGeoPosition;

/** Adds a position, as reported by a person's phone. */
export function addPosition(store: Store, uin: number, { time, latitude, longitude, application }: Position): void {
  const sql = "INSERT INTO positions (uin, time, latitude, longitude, application) VALUES (?, ?, ?, ?, ?)";
  store.run(sql, uin, time, latitude, longitude, application);
}

export const positionCommands: Commands = {
  /** Simulates a new report from the person's phone, if it has reported a position before. */
  [CMD.cs_get_user_gps_position]: (call) => {
    need(call, right);
    const { store, data } = call;
    const uin = data.int("UIN");
    const last = store.row<Position>("SELECT * FROM positions WHERE uin = ? ORDER BY time DESC LIMIT 1", uin);
    const now = Date.now();
    if (last && now - last.time > 60_000) addPosition(store, uin, { ...last, time: now });
  },

  [CMD.cs_get_user_gps_history]: answer(CMD.sc_user_gps_history, (call) => {
    need(call, right);
    const { store, data } = call;
    const [from, to] = [utcTime(data.text("dtUTCStart")) || 0, utcTime(data.text("dtUTCEnd")) || Date.now()];
    const application = data.text("AppType");
    const sql = "SELECT * FROM positions WHERE uin = ? AND time BETWEEN ? AND ? ORDER BY time";
    const positions = store.rows<Position>(sql, data.int("UIN"), from, to);
    const wanted = positions.filter((position) => application === "any" || position.application === application);
    return {
      Data: wanted.map(({ time, latitude, longitude }) => ({
        Latitude: latitude,
        Longitude: longitude,
        dtUTC: utcText(time),
      })),
    };
  }),
};
