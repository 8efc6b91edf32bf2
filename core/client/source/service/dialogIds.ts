import type { RootScope } from "../../modules/ovtools/other/ovComponents.ts";
import type { MediaStatus } from "./ovDialogsList/records.ts";

/** A private dialog or a conference. */
export type DialogType = "UIN" | "UID";

/** Data type of a dialog that is dragged out of the list. Text fields don't accept it. */
export const draggedDialog = "application/x-orvane-dialog";

/** Parses "UIN-12" or "UID-3", also with the "d" that the rows of the dialogs panel have in front. */
export function readDialogId(id: unknown): { type: DialogType; id: number } | undefined {
  const found = typeof id === "string" ? /^d?(UI[ND])-(-?\d+)$/.exec(id) : null;
  return found ? { type: found[1] as DialogType, id: Number(found[2]) } : undefined;
}

/** Returns the displayed name of a dialog ("UIN-12"), or an empty string if it is gone. */
export function dialogName(root: RootScope, dialog: string): string {
  const { type, id } = readDialogId(dialog) ?? {};
  if (type === "UIN") return root.getDisplayName(id ?? 0);
  let name = "";
  root.$broadcast("getForwardTargets", [
    ({ confs }) => {
      name = confs.find(({ UID }) => UID === id)?.Name ?? "";
    },
  ]);
  return name;
}

/** The dialog that the conversation view shows. */
export interface OpenDialog {
  /** "UIN-12" or "UID-3". */
  id: string;
  isConference: boolean;
  /** The number of the partner or the conference. */
  number: number;
  title: string;
  topic: string;
  /** The audio or video conference in it. */
  media?: MediaStatus | undefined;
}
