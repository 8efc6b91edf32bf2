import type { HostError } from "./channelRecords.ts";
import type { HostCommand, HostMessage } from "./channels.ts";

/** A screen or window that can be shared. */
export interface DesktopSource {
  id: string;
  name: string;
  display_id: string;
  thumbnailDataURL: string | null;
}

/** What the page sends to the host without waiting, by channel. */
export interface PageToHost {
  /** A server command as text: code, session id and arguments, joined by CR. */
  csPostParser: string;
  /** A host command whose answer nobody waits for: its code, then its arguments. */
  ce_CMD: HostCommand;
}

/** What the host sends to the page, by channel. */
export interface HostToPage {
  /** The answer to a text of "csPostParser": code, CR, data. */
  scPostParser: string;
  /** One server command: its code as the only key, its payload as the value. */
  sc_CMD: Record<string, unknown>;
  /** A host message: its code, then its data. */
  ec_CMD: HostMessage;
}

/** What became of a host command. */
export type HostOutcome = { answer: unknown } | { refused: HostError };

/** Questions of the page that the host answers. Each has an answer of its own, however long the others take. */
export interface HostQuestions {
  /** A host command. A failure is an answer, too: of what is thrown, only the text would arrive. */
  ce_CMD: { args: [command: HostCommand]; answer: HostOutcome };
  /** The names of the files that can lie behind a conversation. */
  "get-chat-backgrounds": { args: []; answer: string[] };
  /** The profile's folder as an address, from which the page can load what lies there. */
  "get-profile-address": { args: []; answer: string };
  getWindowWH: { args: []; answer: [width: number, height: number] };
  "get-desktop-sources": { args: [kinds?: ("screen" | "window")[]]; answer: DesktopSource[] };
}

/**
 * The page's only way out: the preload script puts it on the page as `orvaneHost` before the page's own scripts run.
 * Dates, bytes and `undefined` arrive as they were sent.
 */
export interface HostBridge {
  send<C extends keyof PageToHost>(channel: C, message: PageToHost[C]): void;
  on<C extends keyof HostToPage>(channel: C, listener: (message: HostToPage[C]) => void): void;
  invoke<Q extends keyof HostQuestions>(
    question: Q,
    ...args: HostQuestions[Q]["args"]
  ): Promise<HostQuestions[Q]["answer"]>;
  /** Where a chosen or dropped file lies on the disk; empty when it has no place there. */
  pathForFile(file: unknown): Promise<string>;
  /** Fixes the page's zoom at 1. */
  fixZoom(): void;
}
