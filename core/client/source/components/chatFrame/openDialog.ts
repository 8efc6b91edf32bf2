import type { EventArgs, RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { type OpenDialog, readDialogId } from "../../service/dialogIds.ts";
import type { MediaStatus } from "../../service/ovDialogsList/records.ts";
import type { MessageFrame } from "../../service/ovFramesList.ts";
import type { OvMessageRender } from "../../service/ovMessageRender/index.ts";

export function currentDialog(
  root: RootScope,
  ...[title, topic, media]: EventArgs<"fillChatFrame">
): OpenDialog | undefined {
  const id = root.GetChatTypeID();
  const found = readDialogId(id);
  if (!found) return undefined;
  const isConference = found.type === "UID";
  return { id, isConference, number: found.id, title, topic, media: runningMedia(media) };
}

export function runningMedia({ UID, State, Type, Invoker }: Partial<MediaStatus> = {}): MediaStatus | undefined {
  return UID && State ? { UID, State, Type, Invoker } : undefined;
}

/** Shared by the parts of the conversation view. */
export interface Conversation {
  readonly root: RootScope;
  readonly renderer: OvMessageRender;
  /** The field in which messages are written. */
  readonly input: HTMLTextAreaElement;
  readonly dialog: OpenDialog | undefined;
  /** The messages of the open dialog. */
  readonly frame: MessageFrame | undefined;
  /** Whether the view is visible and shows a dialog. */
  readonly isVisible: boolean;
  /** Focuses the input, with the caret where it was or at the given position. */
  focus(caret?: number): void;
  /** Inserts text into the input at the caret. */
  insert(text: string): void;
  draw(): void;
}
