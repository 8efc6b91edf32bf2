import { powerMonitor } from "electron";
import { CMD } from "./client/modules/cmd/cmd.ts";
import type { SendToPage } from "./service/host/handlers.ts";
import { important, log } from "./service/quorlConsole.ts";
import { GetConnection } from "./service/session/ovconnect.ts";
import { UniversalParser } from "./service/session/web_client_connect.ts";

const disconnectDelayMs = 100;

export interface PowerActions {
  send: SendToPage;
  /** Called after a wake-up: the date may have changed. */
  refreshLogFile(): void;
  close(): void;
}

/** Quits the session before the computer sleeps, and tells the page to reconnect when it wakes up. */
export function watchPower({ send, refreshLogFile, close }: PowerActions): void {
  let isAwake = true;

  powerMonitor.on("suspend", () => {
    log("The system is going to sleep!");
    isAwake = false;
    if (!GetConnection()) return;
    important('Send "Quit" to server');
    send(CMD.ec_system_suspend);
    UniversalParser(CMD.cs_quit);
    setTimeout(() => send(CMD.ec_drop_connect), disconnectDelayMs);
  });
  powerMonitor.on("resume", () => {
    if (isAwake) return;
    log("The system wake up!");
    refreshLogFile();
    isAwake = true;
    send(CMD.ec_system_resume);
  });
  powerMonitor.on("shutdown", close);
}
