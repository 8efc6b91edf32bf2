import { ovComponents } from "../../modules/ovtools/other/ovComponents.ts";

declare module "../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    // Only raised by `Session.change`.
    /** There is a connection to the server, which needs regular pings. */
    StartPingTimer(): void;
    /** The session is over. Handlers still see its old state. */
    StopPingTimer(): void;
    /** The connection was lost, and the client has to log in again. */
    ReconnectLoop(): void;
  }
  interface RootMembers {
    /** Whether a lost session is being restored. */
    readonly restoreConnection: boolean;
    /** Whether the server has finished the login. */
    readonly LoginIsFinished: boolean;
    /** True from the server's login record to the end of the login, when no dialog opens by itself. */
    readonly skipInitialDialogOpen: boolean;
  }
}

type Phase =
  | "out" // logged out: the login form is open, or an error that leads to it
  | "registering"
  | "login" // waiting for the server's response
  | "accepted" // the server has accepted the login; the users are being loaded
  | "loaded" // the users are loaded, and commands may be sent
  | "open" // the server has finished the login
  | "leaving" // the logout is in flight
  | "lost"; // the connection is lost, and the client will reconnect

const { root } = ovComponents;

class Session {
  phase: Phase = "out";
  /** The ID that the host has given to the connection. Empty without one. */
  id = "";
  /** Whether the user has logged in with the form. */
  isTyped = false;
  /** Whether a lost session is being restored. */
  isReconnect = false;

  /** Changes the phase, and starts or stops the pings and the reconnect. Nothing else may do that. */
  change(phase: Phase, id = this.id): void {
    const wasConnected = this.id !== "";
    const next = phase === "out" || phase === "lost" ? "" : id;
    if (wasConnected && !next) root.$broadcast("StopPingTimer");
    this.phase = phase;
    this.id = next;
    if (phase === "login") this.isTyped = !root.loginFormHidden;
    if (phase === "lost") this.isReconnect = true;
    if (phase === "open" || phase === "out") this.isReconnect = false;
    if (next && !wasConnected) root.$broadcast("StartPingTimer");
    if (phase === "lost") root.$broadcast("ReconnectLoop");
  }
}

/** The state of the session with the chat server. */
export const session: Readonly<Session> = new Session();

Object.defineProperties(root, {
  restoreConnection: { get: () => session.isReconnect },
  LoginIsFinished: { get: () => session.phase === "open" },
  skipInitialDialogOpen: { get: () => session.phase === "accepted" || session.phase === "loaded" },
});
