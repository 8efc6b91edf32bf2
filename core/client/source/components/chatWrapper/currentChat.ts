import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { type DialogType, readDialogId } from "../../service/dialogIds.ts";
import type { FrameName } from "../../service/views.ts";

type ChatType = DialogType | "HUIN" | "HUID" | FrameName;

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  /** The open dialog or page, which every unit asks for. */
  interface RootMembers {
    /** Number of the user or conference; 0 for a page, -1 when nothing was opened yet. */
    GetChatID(): number;
    /** "UIN" for a private dialog, "UID" for a conference, "HUIN" and "HUID" for their histories, or the page's name. */
    GetChatType(): ChatType;
    /** Type and number, "UIN-12": the name of a dialog everywhere. "UIN--1" when nothing was opened yet. */
    GetChatTypeID(): string;

    /** The dialog that is open, or was before the present page. */
    lastDialog(): string;

    createUIN(uin: number): string;
    createUID(uid: number): string;
    createHistoryUIN(uin: number): string;
    createHistoryUID(uid: number): string;
    isHistoryFrame(id: string | undefined): boolean;

    /** These make the dialog the open one; showing it is the next step of whoever calls them. */
    SetPrivate(uin: number): void;
    SetConf(uid: number): void;
    SetHistoryPrivate(uin: number): void;
    SetHistoryChannel(uid: number): void;
  }
}

interface CurrentChat {
  setPage(name: FrameName): void;
  /** Reads the dialog off what the conversation was opened with. */
  takeDialog(params: unknown): void;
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
    takeDialog(params) {
      const dialog = readDialogId(params);
      if (dialog) set(dialog.id, dialog.type);
    },
  };
}
