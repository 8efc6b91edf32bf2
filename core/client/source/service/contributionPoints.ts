/**
 * The places of the window that units add to. Each says what it is about and which groups it has, in their order:
 *
 *   messageActions.add({ id: "forward", group: "answer", icon: "share", label: () => …, run: ({ message }) => … });
 */
import { actionsFor, type Contribution, ContributionPoint } from "../ui/contributions.ts";
import type { Content } from "../ui/elements.ts";
import type { OpenDialog } from "./dialogIds.ts";
import type { DrawnMessage } from "./ovMessageRender/drawnMessages.ts";

/** A message whose menu was opened, and what was pointed at there. */
export interface ChosenMessage {
  dialog: OpenDialog;
  message: DrawnMessage;
  /** The address of a link; never that of a picture or file of the server. */
  link: string;
  /** What is selected in the message. */
  selection: string;
  /** The link of a picture, class "chatImage", or of a file, class "openOrDownloadFile". */
  media: HTMLAnchorElement | undefined;
}
/** To answer comes first, to forward second, to change third. */
export const messageActions = actionsFor<ChosenMessage>()("media", "copy", "answer", "remove", "plugins");

export interface Person {
  uin: number;
  name: string;
  /** The menu belongs to the private dialog with him. */
  inDialog?: boolean;
}
/** In every menu of a person: in the lists of dialogs, contacts and members, and at a name in a conversation. */
export const personActions = actionsFor<Person>()("person");

/** The menu at the head of the conversation. */
export const dialogActions = actionsFor<OpenDialog>()("conference", "history", "view", "leave", "plugins");

/** Buttons at the head of the conversation, before that menu. */
export const headButtons = actionsFor<OpenDialog>()("call");

/** Buttons on both sides of the text that is being written: smiles (1) and the paper clip (2) on the left. */
export const inputButtons = actionsFor<OpenDialog>()("left", "right");

/**
 * What can be sent other than a written text, the menu of the paper clip: phrases (1), pictures (2), files (3), folders (4),
 * code (5), voice (6).
 */
export const attachActions = actionsFor<OpenDialog>()("attach", "plugins");

/** Buttons at the window's edge, below those of the tools. */
export const toolbarActions = actionsFor<undefined>()("plugins");

/** In the main menu, below its own entries. */
export const menuActions = actionsFor<undefined>()("plugins");

/** A part of the conversation that comes and goes: the progress of files, a call, the field of a search, a map. */
export interface Strip extends Contribution<OpenDialog, "above" | "below" | "over"> {
  draw(dialog: OpenDialog): Content;
}
/**
 * Above the messages, below them, or over them. Above, from top to bottom: a call (1), a webinar (2), the search (3), files
 * on their way (4), the map (5).
 */
export const strips = new ContributionPoint<OpenDialog, Strip>(["above", "below", "over"]);
