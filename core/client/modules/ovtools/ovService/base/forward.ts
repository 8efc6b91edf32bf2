/** Reads the container of a forwarded message, and decides which messages can be forwarded. */
import { CMD } from "../../../cmd/cmd.ts";
import { can } from "../../ovRenderer/messageTypes.ts";
import { ovService } from "../ovServices.ts";

declare module "../ovServices.ts" {
  interface OvService extends ForwardMembers {}
}
type ForwardMembers = typeof forwardMembers;

interface ForwardContainer {
  Schema: 1;
  AuthorUIN: number;
  /** 1 for a private dialog, 2 for a conference. */
  SourcePlace: 1 | 2;
  /** The partner in the private dialog, or the conference. */
  SourceID: number;
  SourceName?: string;
  SourceConfType?: number | string;
  Original: {
    MsgType: number;
    Idx: number;
    Msg?: unknown;
    dtUTC?: string;
    SenderType?: number | string;
    UINTo?: number | string;
  };
}

/** Returns null if the body is invalid or contains a type that can't be forwarded. */
function parseForwardContainer(body: unknown): ForwardContainer | null {
  const container = ovService.StringToObj(body);
  if (!ovService.isObject(container) || container.Schema !== 1) return null;
  const { SourcePlace, Original } = container;
  if ((SourcePlace !== 1 && SourcePlace !== 2) || !ovService.isObject(Original)) return null;
  const SourceID = wholeNumber(container.SourceID);
  const AuthorUIN = wholeNumber(container.AuthorUIN);
  const Idx = wholeNumber(Original.Idx);
  const MsgType = wholeNumber(Original.MsgType);
  if (SourceID === null || AuthorUIN === null || Idx === null || MsgType === null) return null;
  if (MsgType === CMD.msgType.FORWARD || !isForwardableType(MsgType)) return null;
  Object.assign(Original, { Idx, MsgType });
  return Object.assign(container, { SourceID, AuthorUIN }) as unknown as ForwardContainer;
}

function isForwardableType(type: number | string): boolean {
  return can(type, "forward");
}

function wholeNumber(value: unknown): number | null {
  if (ovService.isNumber(value)) return Number.isInteger(value) ? value : null;
  return ovService.isString(value) && /^-?\d+$/.test(value) ? Number(value) : null;
}

export const forwardMembers = { parseForwardContainer, isForwardableType };
