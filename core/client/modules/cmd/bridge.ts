import type { HostError } from "./channelRecords.ts";
import type { HostCommand, HostMessage } from "./channels.ts";

/** A screen or window that can be shared. */
export interface DesktopSource {
  id: string;
  name: string;
  display_id: string;
  thumbnailDataURL: string | null;
}

/** Messages from the page to the host that get no response, by channel. */
export interface PageToHost {
  /** A server command as text: code, session ID and arguments, joined by CR. */
  csPostParser: string;
  /** A host command sent without waiting for its result: its code, then its arguments. */
  ce_CMD: HostCommand;
}

/** Messages from the host to the page, by channel. */
export interface HostToPage {
  /** The response to a text sent on "csPostParser": code, CR, data. */
  scPostParser: string;
  /** One server command, with its code as the only key and its payload as the value. */
  sc_CMD: Record<string, unknown>;
  /** A host message: its code, then its data. */
  ec_CMD: HostMessage;
}

/** The result of a host command, or the reason why it failed. */
export type HostOutcome = { answer: unknown } | { refused: HostError };

/** Requests from the page that the host answers. They run concurrently: a slow one doesn't delay the others. */
export interface HostQuestions {
  /** A host command. Failures are returned as values, because a thrown error would lose everything but its text. */
  ce_CMD: { args: [command: HostCommand]; answer: HostOutcome };
  /** File names of the available conversation backgrounds. */
  "get-chat-backgrounds": { args: []; answer: string[] };
  /** The URL of the profile folder, from which the page loads files. */
  "get-profile-address": { args: []; answer: string };
  getWindowWH: { args: []; answer: [width: number, height: number] };
  "get-desktop-sources": { args: [kinds?: ("screen" | "window")[]]; answer: DesktopSource[] };
}

/**
 * The page's only connection to the host. The preload script sets it as `orvaneHost` before the page's own scripts run.
 * Dates, bytes and `undefined` are preserved in both directions.
 */
export interface HostBridge {
  send<C extends keyof PageToHost>(channel: C, message: PageToHost[C]): void;
  on<C extends keyof HostToPage>(channel: C, listener: (message: HostToPage[C]) => void): void;
  invoke<Q extends keyof HostQuestions>(
    question: Q,
    ...args: HostQuestions[Q]["args"]
  ): Promise<HostQuestions[Q]["answer"]>;
  /** Returns the path of a chosen or dropped file, or an empty text if it isn't on the disk. */
  pathForFile(file: unknown): Promise<string>;
  fixZoom(): void;
}
