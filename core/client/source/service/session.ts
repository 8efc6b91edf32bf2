import { ovComponents } from "../../modules/ovtools/other/ovComponents.ts";

declare module "../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    // Raised by a change of phase alone.
    /** There is a line to the server, which has to be kept alive. */
    StartPingTimer(): void;
    /** The session is over; its handlers still find it as it was. */
    StopPingTimer(): void;
    /** A lost session waits for its next login. */
    ReconnectLoop(): void;
  }
  interface RootMembers {
    /** A lost session is being restored. */
    readonly restoreConnection: boolean;
    /** The server has finished the login. */
    readonly LoginIsFinished: boolean;
    /** Between the server's login record and the end of the login no dialog opens by itself. */
    readonly skipInitialDialogOpen: boolean;
  }
}

type Phase =
  | "out" // no login comes by itself: the login form is there, or the error that leads to it
  | "registering"
  | "login" // the server hasn't answered yet
  | "accepted" // it has let the user in; the people are being loaded
  | "loaded" // they are there, and commands may be sent
  | "open" // the server has finished the login
  | "leaving" // the user's farewell is on its way
  | "lost"; // the line is gone, and the next login comes by itself

const { root } = ovComponents;

class Session {
  phase: Phase = "out";
  /** The host's name for its line to the server; empty without one. */
  id = "";
  /** Its login came from the form. */
  isTyped = false;
  /** It restores one that was lost. */
  isReturn = false;

  /** The one way to another phase: the ping and the next login follow from it. */
  change(phase: Phase, id = this.id): void {
    const hadLine = this.id !== "";
    const next = phase === "out" || phase === "lost" ? "" : id;
    if (hadLine && !next) root.$broadcast("StopPingTimer");
    this.phase = phase;
    this.id = next;
    if (phase === "login") this.isTyped = !root.loginFormHidden;
    if (phase === "lost") this.isReturn = true;
    if (phase === "open" || phase === "out") this.isReturn = false;
    if (next && !hadLine) root.$broadcast("StartPingTimer");
    if (phase === "lost") root.$broadcast("ReconnectLoop");
  }
}

/** The session with the chat server: how far it is. */
export const session: Readonly<Session> = new Session();

Object.defineProperties(root, {
  restoreConnection: { get: () => session.isReturn },
  LoginIsFinished: { get: () => session.phase === "open" },
  skipInitialDialogOpen: { get: () => session.phase === "accepted" || session.phase === "loaded" },
});
