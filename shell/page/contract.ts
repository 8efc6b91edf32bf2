/**
 * Messages from the page side of this shell to the host side. The page's own messages are sent with `send` and
 * `invoke`.
 */
export interface FromPage {
  send: [channel: string, args: unknown[]];
  invoke: [question: number, channel: string, args: unknown[]];
  filePath: [question: number];
  /** The window's position, size or visibility may have changed. */
  look: [];
  focus: [focused: boolean];
  navigate: [address: string];
  open: [address: string, frameName: string];
  contextMenu: [target: MenuTarget];
  input: [];
  /** Every page reports it, so the host may get the same value several times. */
  screenLock: [isLocked: boolean];
  /** A message with large byte arrays, which the host has to fetch first by these names. */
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
  /** If set, the box has a text field with this value, for example a path. */
  input?: string;
}

export interface BoxAnswer {
  response: number;
  input: string;
}

/** Functions that the host calls in the page, as `orvaneShell`. */
export interface PageSide {
  /**
   * Receives messages or parts of a long one: the first part begins with "<", the last with ">", the others with "+".
   */
  receive(texts: string[]): void;
  menu(rows: MenuRow[], x: number, y: number): Promise<number>;
  box(box: Box): Promise<BoxAnswer>;
  file(question: number): File | undefined;
  /** Returns a large byte array of a message, once. */
  bytes(name: string): Blob | undefined;
  /** Shows a notification. Resolves when it is clicked or closed. */
  notify(
    id: number,
    title: string,
    options: { body: string; silent: boolean; icon?: string },
  ): Promise<"click" | "close">;
  withdraw(id: number): void;
  setIcon(address: string): void;
  /** Called before the window comes forward by itself, so that it ignores keystrokes meant for another program. */
  passOverTyping(): Promise<void>;
  /** Called when the user has asked for the window, so that it accepts keystrokes again. */
  takeKeys(): void;
  /** Opens another window of the program. */
  open(address: string, features: string): void;
}

/** Messages from the host, as encoded by the codec. */
export type FromHost =
  { channel: string; args: unknown[] } | { question: number; answer: unknown } | { question: number; failure: string };
