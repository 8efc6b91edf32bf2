/** Draws the line that says how a private call ended. */

import { type Markup, markup } from "../../../source/ui/markup.ts";
import { type TextKey, text } from "../../../source/ui/texts.ts";
import { CMD } from "../../cmd/cmd.ts";
import { ovService } from "../ovService/ovServices.ts";
import { type DrawContext, type Drawer, markupText } from "./drawing.ts";
import { type MediaCallBody, noConnection, readMediaCall } from "./messageBodies.ts";

const states = CMD.callStates;

/** The texts for the caller and the called user. They contain the caller's name and the duration. */
const texts: Record<number, [caller: TextKey, called: TextKey]> = {
  [states.server_state_rejected]: ["call.declinedByPartner", "call.missed"],
  [states.server_state_cancelled]: ["call.endedOutgoing", "call.endedIncoming"],
  [states.server_state_closed]: ["call.endedOutgoing", "call.endedIncoming"],
  [states.server_state_busy]: ["call.partnerBusy", "call.missed"],
  [states.server_state_rejected_os_too_old]: ["call.partnerTooOld", "call.systemTooOld"],
  [states.server_state_cancelled_by_timeout]: ["call.noResponse", "call.notTaken"],
  [states.outgoing_call_remote_close]: ["call.endedOutgoing", "call.endedOutgoing"],
  [states.outgoing_call_rejected_user_not_in_contacts]: ["call.unknownCaller", "call.unknownToPartner"],
  [states.incoming_call_rejected]: ["call.declinedByMe", "call.declinedByMe"],
};

export const drawCall: Drawer = ({ Msg }, context) => {
  const call = readMediaCall(Msg);
  if (!call) throw new Error("A call without a body");
  const notifyText = callText(call, context);
  const html = markup`<span class="ov-call">${callIcon(call)} ${notifyText}</span>`;
  return { html, notifyText, header: "none", quote: () => html };
};

function callIcon({ Type }: MediaCallBody): Markup {
  return ovService.insertIco(["fa-phone", "fa-video-camera"][Type] ?? "fa-desktop");
}

/** A failed connection has a description instead of an error number, even if the call failed after an hour. */
function describeFailure({ ErrorNum, ErrorDesc }: MediaCallBody, duration: string | undefined): string {
  if (ErrorDesc === noConnection) return duration ? text("call.failedAfter", duration) : text("call.noWay");
  const why = ovService.Error(ErrorNum, ErrorDesc) ?? text("call.failed", ErrorDesc || String(ErrorNum));
  return duration ? `${why} (${duration})` : why;
}

function callText(call: MediaCallBody, { nick, getDisplayName }: DrawContext): Markup {
  const { State, Duration, UINFrom, UINTo } = call;
  const isMine = ovService.IM(UINFrom);
  const seconds = Math.max(Duration, 0);
  const duration = ovService.MyFormatTime(seconds, seconds < 3600);
  if (State === states.server_state_error) return markup`${describeFailure(call, seconds ? duration : undefined)}`;
  const known = texts[State];
  if (!known) {
    const person = (uin: number) => `${getDisplayName(uin)} (UIN:${uin})`;
    return markup`Call from: ${person(UINFrom)} -> to: ${person(UINTo)} Duration: ${duration}`;
  }
  const isMissed = State === states.server_state_cancelled && !isMine && Duration < 0;
  const key = isMissed ? "call.missed" : known[isMine ? 0 : 1];
  return key === "call.endedIncoming" ? markupText(key, nick, duration) : markupText(key, duration);
}
