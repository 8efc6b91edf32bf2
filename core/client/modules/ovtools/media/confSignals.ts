/** Codes that the members of a media conference send to its service and to each other. All are sent as strings. */

/** Between a member and the media service, with `cs_media_conf` and `sc_media_conf`. */
export const MediaConfCmd = {
  sendOffer: "0001",
  sendAnswer: "0002",
  sendICE: "0003",
  receiveOffer: "0004",
  receiveAnswer: "0005",
  receiveICE: "0006",
  disconnect: "0008",
  bigVideo: "0022",
} as const;
export type MediaConfCmdCode = (typeof MediaConfCmd)[keyof typeof MediaConfCmd];

/** From a member to all others, with `cs_media_conf_broadcast`. */
export const MediaConfStateCode = {
  microphoneOff: "0017",
  microphoneOn: "0018",
  speaking: "0019",
  silent: "0020",
  cameraOn: "0030",
  cameraOff: "0031",
  /** Addressed to the member in `Target`. */
  largeWanted: "0032",
  /** Carries the `mid` of the transceiver that sends the video. */
  largeReady: "0033",
  /** Addressed to the member in `Target`. */
  largeReleased: "0034",
} as const;
export type MediaConfState = (typeof MediaConfStateCode)[keyof typeof MediaConfStateCode];

/**
 * Whether both IDs mean the same connection. A missing ID matches any, because a server may leave it out. A member who
 * reconnects gets a new ID, and the server reports the old connection as closed when it notices that.
 */
export function isSameConnection(one: number | string = "", other: number | string = ""): boolean {
  return !one || !other || String(one) === String(other);
}
