import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { type DialogType, readDialogId } from "../../service/dialogIds.ts";
import type { FrameName } from "../../service/views.ts";

type ChatType = DialogType | "HUIN" | "HUID" | FrameName;

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  /** The open dialog or page. */
  interface RootMembers {
    /** ID of the user or conference; 0 for a page, -1 if nothing was opened yet. */
    GetChatID(): number;
    /** "UIN" for a private dialog, "UID" for a conference, "HUIN" and "HUID" for their histories, or the page's name. */
    GetChatType(): ChatType;
    /** Type and ID, such as "UIN-12", which identify a dialog everywhere. "UIN--1" if nothing was opened yet. */
    GetChatTypeID(): string;

    /** The open dialog, or the last one before the current page. */
    lastDialog(): string;

    createUIN(uin: number): string;
    createUID(uid: number): string;
    createHistoryUIN(uin: number): string;
    createHistoryUID(uid: number): string;
    isHistoryFrame(id: string | undefined): boolean;

    /** These only set the open dialog. The caller has to show it. */
    SetPrivate(uin: number): void;
    SetConf(uid: number): void;
    SetHistoryPrivate(uin: number): void;
    SetHistoryChannel(uid: number): void;
  }
}

interface CurrentChat {
  setPage(name: FrameName): void;
  /** Sets the open dialog from the parameters with which the conversation was opened. */
  setDialog(params: unknown): void;
}

export function currentChat(root: RootScope): CurrentChat {
  let current: { id: number; type: ChatType } = { id: -1, type: "UIN" };
  let lastDialog = "";
  const set = (id: number, type: ChatType) => {
    current = { id, type };
    if (type === "UIN" || type === "UID") lastDialog = `${type}-${id}`;
  };

  Object.assign(root, {
    GetChatID: () => current.id,
    GetChatType: () => current.type,
    GetChatTypeID: () => `${current.type}-${current.id}`,
    lastDialog: () => lastDialog,
    createUIN: (uin) => `UIN-${uin}`,
    createUID: (uid) => `UID-${uid}`,
    createHistoryUIN: (uin) => `HUIN-${uin}`,
    createHistoryUID: (uid) => `HUID-${uid}`,
    isHistoryFrame: (id) => /^HUI[ND]-/.test(id ?? ""),
    SetPrivate: (uin) => set(uin, "UIN"),
    SetConf: (uid) => set(uid, "UID"),
    SetHistoryPrivate: (uin) => set(uin, "HUIN"),
    SetHistoryChannel: (uid) => set(uid, "HUID"),
  } satisfies Partial<RootScope>);

  return {
    setPage: (name) => set(0, name),
    setDialog(params) {
      const dialog = readDialogId(params);
      if (dialog) set(dialog.id, dialog.type);
    },
  };
}
