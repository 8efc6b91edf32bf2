import * as shell from "electron";
import { app, type BrowserWindow, safeStorage } from "electron";
import type { HostToPage } from "./client/modules/cmd/bridge.ts";
import { CMD } from "./client/modules/cmd/cmd.ts";
import { type PowerActions, watchPower } from "./powerEvents.ts";
import { type CommandHost, createCommandHost } from "./service/host/hostCMD.ts";
import { nextStartArguments } from "./service/host/program.ts";
import { tryUpdateClient } from "./service/session/handshake.ts";
import { directSendWindowClient, GetConnection } from "./service/session/ovconnect.ts";
import { setRestartApp } from "./service/session/tokenChain.ts";
import { setSafeStorage } from "./service/session/tokenStore.ts";
import { UniversalParser } from "./service/session/web_client_connect.ts";
import { Get_CMD } from "./service/text.ts";

/** The host's services: the session with the chat server, and the commands of the page. */
export interface HostServices extends CommandHost {
  /** Handles a command of the page for the chat server. */
  toServer(message: unknown, answer: (text: string) => void): void;
  /** Sends the quit command, so that the server ends the session at once. */
  quitSession(): void;
}

interface ServiceActions extends PowerActions {
  sendFromServer(command: HostToPage["sc_CMD"]): void;
}

/**
 * Starts the session with the chat server and the handlers of the page's commands. Start-up imports this file while the
 * window opens, so that loading it doesn't delay the window.
 */
export function startServices(window: BrowserWindow, actions: ServiceActions): HostServices {
  watchPower(actions);
  setSafeStorage(safeStorage);
  setRestartApp(() => {
    app.relaunch({ args: nextStartArguments(process.argv.slice(1), CMD.normalStart) });
    actions.close();
  });
  tryUpdateClient((server) => actions.send(CMD.ec_download_update, server));
  directSendWindowClient(actions.sendFromServer);
  return {
    ...createCommandHost(shell, window, actions.send),
    toServer(message, answer) {
      const { CMD: code, DATA } = Get_CMD(String(message));
      UniversalParser(code, DATA, answer);
    },
    quitSession() {
      if (GetConnection()) UniversalParser(CMD.cs_quit);
    },
  };
}
