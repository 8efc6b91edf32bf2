/** What host and page sides of this shell tell each other; the page's own messages travel in `send` and `invoke`. */
export interface FromPage {
  send: [channel: string, args: unknown[]];
  invoke: [question: number, channel: string, args: unknown[]];
  filePath: [question: number];
  /** Something changed about the window: its place, its size, whether it is seen. */
  look: [];
  focus: [focused: boolean];
  navigate: [address: string];
  open: [address: string, frameName: string];
  contextMenu: [target: MenuTarget];
  input: [];
  /** Each page tells, also what is known already. */
  screenLock: [isLocked: boolean];
  /** A message, and the names of the long bytes in it: the host fetches them first. */
  fetch: [names: string[], message: string];
}

export interface MenuTarget {
  x: number;
  y: number;
  linkURL: string;
  srcURL: string;
  mediaType: "none" | "image" | "audio" | "video";
  selectionText: string;
  isEditable: boolean;
}

export interface MenuRow {
  label: string;
  type: "normal" | "separator" | "checkbox" | "radio" | "submenu";
  enabled: boolean;
  checked: boolean;
}

export interface Box {
  title: string;
  message: string;
  detail: string;
  buttons: string[];
  defaultId: number;
  cancelId: number;
  /** A text to be typed (a path), with its first value. */
  input?: string;
}

export interface BoxAnswer {
  response: number;
  input: string;
}

/** What the host calls in the page, as `orvaneShell`. */
export interface PageSide {
  /** Messages, or parts of a long one: the first begins with "<", the last with ">", those between with "+". */
  receive(texts: string[]): void;
  menu(rows: MenuRow[], x: number, y: number): Promise<number>;
  box(box: Box): Promise<BoxAnswer>;
  file(question: number): File | undefined;
  /** Long bytes of a message, once. */
  bytes(name: string): Blob | undefined;
  /** Shows a notification and tells how it ended. */
  notify(
    id: number,
    title: string,
    options: { body: string; silent: boolean; icon?: string },
  ): Promise<"click" | "close">;
  withdraw(id: number): void;
  setIcon(address: string): void;
  /** The window comes forward by itself, and takes the keyboard from whoever writes in another program. */
  passOverTyping(): Promise<void>;
  /** Its user has asked for the window. */
  takeKeys(): void;
  /** Opens another window of the program. */
  open(address: string, features: string): void;
}

/** Messages of the host, in the codec's form. */
export type FromHost =
  { channel: string; args: unknown[] } | { question: number; answer: unknown } | { question: number; failure: string };
