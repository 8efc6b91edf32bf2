/** Messages that cause an action, with or without being drawn. */
import { CMD } from "../../../modules/cmd/cmd.ts";
import { tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { readConfCreated, readConfTurnOut, readRedirect } from "../../../modules/ovtools/ovRenderer/messageBodies.ts";
import {
  authorOf,
  type ChatMessageRecord,
  type MessageType,
} from "../../../modules/ovtools/ovRenderer/messageRecord.ts";
import type { TypesOf } from "../../../modules/ovtools/ovRenderer/messageTypes.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { text } from "../../ui/texts.ts";
import { openOrOffer } from "../userAttention.ts";
import { notify } from "./notify.ts";

const types = CMD.msgType;

type Signal = (root: RootScope, message: ChatMessageRecord) => void;

const beep: Signal = (root, message) => {
  const uin = authorOf(message);
  if (message.History || ovService.IM(uin)) return;
  root.$broadcast("playSound", ["BEEP"]);
  tellHost(CMD.ce_show_on_top);
  const cardText = text("news.signal", root.getDisplayName(uin));
  const open = () => void root.$broadcast("OpenPrivate", [uin]);
  openOrOffer(root, { kind: "signal", target: `UIN-${uin}`, text: cardText, open });
};

/** The conference model removes the member and shows a notice. */
const turnOut: Signal = (root, message) => {
  const member = readConfTurnOut(message.Msg);
  if (message.History || !member) return;
  const { UID = 0, Nick, Idx, dtUTC = message.dt } = message;
  const names = { ModerDisplayName: Nick, UserDisplayName: member.DisplayName };
  root.$broadcast("confKickUser", [{ UID, UIN: member.UIN, ...names, dtUTC, Idx }]);
};

const newConference: Signal = (root, message) => {
  const { UID = 0, showNotify, Msg } = message;
  const uin = authorOf(message);
  if (!showNotify || ovService.IM(uin)) return;
  const invitation = text("conf.invitation", readConfCreated(Msg)?.Name ?? "");
  notify(root, { text: invitation, title: root.getDisplayName(uin), isConference: true, id: UID });
};

export const signals: Record<TypesOf<"signal">, Signal> = {
  [types.BEEP]: beep,
  [types.CONF_TURN_OUT]: turnOut,
  [types.CONF_JUST_CREATED]: newConference,
};

/** The user's dialog was redirected to another colleague: offers to continue there. */
const followRedirect: Signal = (root, message) => {
  const redirect = message.History || message.UpSync ? null : readRedirect(message.Msg);
  if (!redirect || !ovService.IM(redirect.UIN) || redirect.UINTo === root.GetChatID()) return;
  const cardText = text("news.goOn", root.getDisplayName(redirect.UINTo));
  const open = () => void root.$broadcast("OpenPrivate", [redirect.UINTo]);
  openOrOffer(root, { kind: "dialog", target: `UIN-${redirect.UINTo}`, text: cardText, open });
  // Also adds the dialog to the list, so that the user finds it later.
  root.$broadcast("AddPrivate", [redirect.UINTo]);
};

/** Side effects of messages that are drawn as well. */
export const effects: Partial<Record<MessageType, Signal>> = {
  [types.PRIVATE_REDIRECT]: followRedirect,
  [types.MEDIA_CALL]: (root, message) => void root.$broadcast("mediaCallMessage", [message]),
};
