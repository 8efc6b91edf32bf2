import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { type OpenDialog, readDialogId } from "../../service/dialogIds.ts";
import type { MessageFrame } from "../../service/ovFramesList.ts";
import type { OvMessageRender } from "../../service/ovMessageRender/index.ts";

export type { OpenDialog };

export function currentDialog(root: RootScope, title: string, topic: string): OpenDialog | undefined {
  const id = root.GetChatTypeID();
  const found = readDialogId(id);
  return found && { id, isConference: found.type === "UID", number: Number(found.id), title, topic };
}

/** What the parts of the conversation view share. */
export interface Conversation {
  readonly root: RootScope;
  readonly renderer: OvMessageRender;
  /** Where messages are written. */
  readonly input: HTMLTextAreaElement;
  readonly dialog: OpenDialog | undefined;
  /** Its messages. */
  readonly frame: MessageFrame | undefined;
  /** The view is seen, and a dialog in it. */
  readonly isVisible: boolean;
  /** Puts the caret where it was, or at the given place. */
  focus(caret?: number): void;
  draw(): void;
}
