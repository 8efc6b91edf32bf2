/** What the members of a media conference tell its service, and each other. All codes travel as texts. */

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
  /** For its `Target`. */
  largeWanted: "0032",
  /** With the `mid` of the line that carries it. */
  largeReady: "0033",
  /** For its `Target`. */
  largeReleased: "0034",
} as const;
export type MediaConfState = (typeof MediaConfStateCode)[keyof typeof MediaConfStateCode];

/**
 * Whether both names are of one connection; a server may leave one out. Whoever is back after a lost connection has a new
 * one, and the server tells that the old one has left when it notices that.
 */
export function isSameConnection(one: number | string = "", other: number | string = ""): boolean {
  return !one || !other || String(one) === String(other);
}
