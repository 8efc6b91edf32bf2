import { CMD } from "../../../modules/cmd/cmd.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { FrameName, ToolName } from "../../service/views.ts";

interface Tool {
  icon: string;
  /** Numbers of the texts on its button and above its view. */
  label: number;
  title: number;
  /** Any of them opens it. */
  rights?: readonly number[];
  /** It can stay while the dialogs change; the others belong to the open dialog. */
  pinnable?: boolean;
  /** Whether it has anything to do with the open dialog. */
  fits?(root: RootScope): boolean;
}

const { RS } = CMD;
const isConference = (root: RootScope) => root.GetChatType() === "UID";
const isPerson = (root: RootScope) => root.GetChatType() === "UIN" && Number(root.GetChatID()) !== ovConst.VerlaUIN;

/** The tools of the right side, in the order of their buttons. */
export const tools: Readonly<Record<ToolName, Tool>> = {
  CommonContacts: { icon: "sitemap", label: 10, title: 10, rights: [RS.QShowCommonContactsList], pinnable: true },
  PersonalContacts: { icon: "users", label: 17, title: 17, rights: [RS.QAllowContactsListsTotal], pinnable: true },
  HistoryDialogs: { icon: "history", label: 578, title: 578, pinnable: true },
  PrivateInfo: { icon: "comment", label: 46, title: 46, fits: isPerson },
  ConfUserList: { icon: "comments", label: 26, title: 26, rights: [RS.QViewTextConfMembersList], fits: isConference },
  MediaConfUsers: {
    icon: "headphones",
    label: 768,
    title: 768,
    fits: (root) => isConference(root) && Boolean(root.$broadcast("getConfMediaStatus", [root.GetChatID()])?.State),
  },
  CommonFiles: { icon: "server", label: 658, title: 567, rights: [RS.QFTPPublic, RS.QFTPPersonal], pinnable: true },
  ReceiveFiles: { icon: "exchange", label: 588, title: 588, pinnable: true },
};

const people: readonly ToolName[] = ["CommonContacts", "PersonalContacts", "HistoryDialogs"];

/** What stands beside a frame; the other frames have the window's whole width. */
const frameTools: Partial<Record<FrameName, readonly ToolName[]>> = {
  ChatFrame: Object.keys(tools) as ToolName[],
  // Who has no dialog yet finds the people here.
  Welcome: people,
};

/** The tools that the frame offers, the user may open and the open dialog has a use for. */
export function offeredTools(root: RootScope, frame: FrameName): ToolName[] {
  return (frameTools[frame] ?? []).filter((name) => {
    const { rights, fits } = tools[name];
    const isAllowed = rights?.some((right) => ovService.checkRights(right)) ?? true;
    return isAllowed && (fits?.(root) ?? true) && root.$isAnswered(`show${name}`);
  });
}
