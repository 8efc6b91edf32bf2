import { addPosition } from "../positions.ts";
import type { Store } from "../store.ts";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

/** The van's daily route through the town, from the workshop and back. */
const round: [latitude: number, longitude: number][] = [
  [49.8102, 23.9905],
  [49.8236, 23.9971],
  [49.8345, 24.0122],
  [49.8419, 24.0316],
  [49.8507, 24.0473],
  [49.8391, 24.0601],
  [49.8262, 24.0524],
  [49.8158, 24.0287],
  [49.8102, 23.9905],
];
const stop = 25 * MINUTE;

/** Adds the driver's positions of the last days. Each day starts a little later than the one before. */
export function driveAround(store: Store, uin: number, now = Date.now()): void {
  for (let ago = 8; ago >= 0; ago--) {
    const start = new Date(now - ago * DAY).setHours(7, 45 - 4 * ago, 0, 0);
    for (const [index, [latitude, longitude]] of round.entries()) {
      const time = start + index * stop;
      if (time < now) addPosition(store, uin, { time, latitude, longitude, application: "android" });
    }
  }
}
