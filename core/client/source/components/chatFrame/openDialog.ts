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
  /** Adds to what is being written, where the caret stands. */
  insert(text: string): void;
  draw(): void;
}
