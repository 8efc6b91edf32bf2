import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { chatAliases } from "../main/constants.ts";

type Numeric = number | string;

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  /** The open dialog or page, which every unit asks for. */
  interface RootMembers {
    /** Number of the user or conference; 0 for a page, -1 when nothing was opened yet. */
    GetChatID(): Numeric;
    /** "UIN" for a private dialog, "UID" for a conference, "HUIN" and "HUID" for their histories, or the page's name. */
    GetChatType(): string;
    /** The tool that belongs to it, or the page's name. */
    GetChatAlias(): string;
    /** Type and number, "UIN-12": the name of a dialog everywhere. "UIN--1" when nothing was opened yet. */
    GetChatTypeID(): string;

    createUIN(uin: Numeric): string;
    createUID(uid: Numeric): string;
    createHistoryUIN(uin: Numeric): string;
    createHistoryUID(uid: Numeric): string;
    isHistoryFrame(id: string | undefined): boolean;

    /** These make the dialog or page the open one; showing it is the next step of whoever calls them. */
    SetPrivate(uin: Numeric): void;
    SetConf(uid: Numeric): void;
    SetHistoryPrivate(uin: Numeric): void;
    SetHistoryChannel(uid: Numeric): void;
    SetKanban(): void;
    SetForum(): void;
    SetAdmin(): void;
    SetSendBroadcast(): void;
    SetHistoryBroadcast(): void;
    SetBBS(): void;
  }
}

const { UIN, UID, HistoryPrivate, HistoryChannel, PrivateInfo, ConfUserList, HistorySearch } = chatAliases;

export interface CurrentChat {
  /** Reads the dialog or page off what a frame was opened with. */
  take(frame: string, params: unknown): void;
}

export function currentChat(root: RootScope): CurrentChat {
  let current: { id: Numeric; type: string; alias: string } = { id: "-1", type: UIN, alias: PrivateInfo };
  const set = (id: Numeric, type: string, alias: string) => {
    current = { id, type, alias };
  };
  const page = (name: string) => () => set("0", name, name);

  Object.assign(root, {
    GetChatID: () => current.id,
    GetChatType: () => current.type,
    GetChatAlias: () => current.alias,
    GetChatTypeID: () => `${current.type}-${current.id}`,
    createUIN: (uin) => `${UIN}-${uin}`,
    createUID: (uid) => `${UID}-${uid}`,
    createHistoryUIN: (uin) => `${HistoryPrivate}-${uin}`,
    createHistoryUID: (uid) => `${HistoryChannel}-${uid}`,
    isHistoryFrame: (id) => /^HUI[ND]-/.test(id ?? ""),
    SetPrivate: (uin) => set(uin, UIN, PrivateInfo),
    SetConf: (uid) => set(uid, UID, ConfUserList),
    SetHistoryPrivate: (uin) => set(uin, HistoryPrivate, HistorySearch),
    SetHistoryChannel: (uid) => set(uid, HistoryChannel, HistorySearch),
    SetKanban: page(chatAliases.Kanban),
    SetForum: page(chatAliases.Forum),
    SetAdmin: page(chatAliases.Admin),
    SetSendBroadcast: page(chatAliases.SendBroadcast),
    SetHistoryBroadcast: page(chatAliases.HistoryBroadcast),
    SetBBS: page(chatAliases.BBS),
  } satisfies Partial<RootScope>);

  return {
    take(frame, params) {
      if (frame !== chatAliases.ChatFrame) return set("0", frame, frame);
      const dialog = readDialogId(params);
      if (dialog) set(dialog.id, dialog.type, dialog.type === UIN ? PrivateInfo : ConfUserList);
    },
  };
}

/** "UIN-12" and "UID-3", also with the "d" that the rows of the dialogs panel have in front. */
export function readDialogId(id: unknown): { type: "UIN" | "UID"; id: string } | undefined {
  const found = typeof id === "string" ? /^d?(UI[ND])-(.+)$/.exec(id) : null;
  return found ? { type: found[1] as "UIN" | "UID", id: found[2] as string } : undefined;
}
