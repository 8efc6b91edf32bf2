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

/** What the host does behind its window. */
export interface HostServices extends CommandHost {
  /** Takes a command of the page for the chat server. */
  toServer(message: unknown, answer: (text: string) => void): void;
  /** Tells the server that the user leaves. */
  takeLeave(): void;
}

interface ServiceActions extends PowerActions {
  sendFromServer(command: HostToPage["sc_CMD"]): void;
}

/**
 * Starts the session with the chat server and everything that answers the page. Start-up loads this file while the window
 * comes up: that takes longer, so nobody waits for it.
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
    takeLeave() {
      if (GetConnection()) UniversalParser(CMD.cs_quit);
    },
  };
}
