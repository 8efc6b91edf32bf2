/**
 * The places in the window to which units can add actions, buttons and strips. Each declares what it is about, and its
 * groups in their order:
 *
 *   messageActions.add({ id: "forward", group: "answer", icon: "share", label: () => …, run: ({ message }) => … });
 */
import { actionsFor, type Contribution, ContributionPoint } from "../ui/contributions.ts";
import type { Content } from "../ui/elements.ts";
import type { OpenDialog } from "./dialogIds.ts";
import type { DrawnMessage } from "./ovMessageRender/drawnMessages.ts";

/** The message whose menu is open, and what the user has clicked in it. */
export interface ChosenMessage {
  dialog: OpenDialog;
  message: DrawnMessage;
  /** The address of a clicked link, except for pictures and files on the server. */
  link: string;
  /** The selected text in the message. */
  selection: string;
  /** The link of a picture, class "chatImage", or of a file, class "openOrDownloadFile". */
  media: HTMLAnchorElement | undefined;
}
/** Order in the group "answer": reply (1), forward (2), edit (3). */
export const messageActions = actionsFor<ChosenMessage>()("media", "copy", "answer", "remove", "plugins");

export interface Person {
  uin: number;
  name: string;
  /** Whether the menu belongs to the private dialog with this person. */
  inDialog?: boolean;
}
/** The menu of a person, in the lists of dialogs, contacts and members, and at names in a conversation. */
export const personActions = actionsFor<Person>()("person");

/** The menu in the header of the conversation. */
export const dialogActions = actionsFor<OpenDialog>()("conference", "history", "view", "leave", "plugins");

/** Buttons in the header of the conversation, before its menu. */
export const headButtons = actionsFor<OpenDialog>()("call");

/** Buttons beside the message input. Order on the left: emoji (1), attachments (2). */
export const inputButtons = actionsFor<OpenDialog>()("left", "right");

/** The attachment menu. Order: phrases (1), pictures (2), files (3), folders (4), code (5), voice (6). */
export const attachActions = actionsFor<OpenDialog>()("attach", "plugins");

/** Buttons at the edge of the window, below those of the tools. */
export const toolbarActions = actionsFor<undefined>()("plugins");

/** Entries of the main menu, below the built-in ones. */
export const menuActions = actionsFor<undefined>()("plugins");

/** A temporary part of the conversation, such as the progress of files, a call, the search field or a map. */
export interface Strip extends Contribution<OpenDialog, "above" | "below" | "over"> {
  draw(dialog: OpenDialog): Content;
}
/**
 * Strips above, below or over the messages. Order above, from the top: call (1), webinar (2), search (3), file
 * transfers (4), map (5).
 */
export const strips = new ContributionPoint<OpenDialog, Strip>(["above", "below", "over"]);
