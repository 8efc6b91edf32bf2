import type { BrowserWindow } from "electron";
import type { HostOutcome } from "../../client/modules/cmd/bridge.ts";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { defaultWebServices } from "../../client/modules/cmd/webServices.ts";
import { log } from "../quorlConsole.ts";
import { GetConnection } from "../session/ovconnect.ts";
import { loadTexts, ovError, ovLang } from "../textTables.ts";
import { loadClientSettings } from "./clientSettings.ts";
import { directTransfers } from "./directHandlers.ts";
import { fileHandlers, fileTools } from "./fileHandlers.ts";
import { ftpHandlers } from "./ftpHandlers.ts";
import { type HostContext, type HostHandlers, runHostCommand, type SendToPage } from "./handlers.ts";
import { watchIdleTime } from "./idleWatch.ts";
import { handleRedirect } from "./links.ts";
import { logHandlers } from "./logHandlers.ts";
import { createNotifications } from "./notifications.ts";
import { createPlugins } from "./plugins.ts";
import { createProgram, type Program, type Shell } from "./program.ts";
import { serverHandlers } from "./serverHandlers.ts";
import { sessionHandlers } from "./sessionHandlers.ts";
import { settingsHandlers } from "./settingsHandlers.ts";
import { type LiveLogin, loginKey, storageHandlers } from "./storageHandlers.ts";
import { Tray } from "./Tray.ts";
import { windowHandlers } from "./windowHandlers.ts";
import {
  acceptTrustedCertificates,
  askBeforeLeaving,
  attachContextMenu,
  guardNavigation,
  guardRequests,
} from "./windowHooks.ts";

/** Handles the page's commands, and sets up the tray icon and the guards of the window. */
export interface CommandHost {
  /** Runs a command from the "ce_CMD" channel. */
  run(message: unknown): Promise<HostOutcome>;
  /** Closes the files of all recordings in progress. */
  finishRecordings(): Promise<void>;
}

export function createCommandHost(shell: Shell, window: BrowserWindow, send: SendToPage): CommandHost {
  const plugins = createPlugins(shell, window, send);
  const program = createProgram(shell, window, plugins.stop);
  const tray = new Tray(shell, program.showProgram);
  const host: HostContext = {
    settings: loadClientSettings(),
    servers: {},
    send,
    setLanguage(language) {
      if (loadTexts(language)) tray.trayMenu(trayItems(program, send));
    },
  };
  const applySettings = (): void => {
    const { AdditionalSystemTrayText, GeneralUITheme } = host.settings.client_settings;
    tray.showHint(AdditionalSystemTrayText);
    // Pages of the server in this window should match the client's theme.
    shell.nativeTheme.themeSource = GeneralUITheme === "dark" ? "dark" : "light";
  };
  applySettings();
  log(`Hardware ID: ${host.settings.hardware_id}`);

  const uin = (): number | undefined => Number(GetConnection()?.UserInfo.UIN) || undefined;
  const { use: useFiles, finishRecordings } = fileTools(host, shell, window, () => loginKey(host, liveLogin()));
  const showPicture = (address: string): Promise<void> => useFiles(({ pictures }) => pictures.displayImage(address));
  const savePicture = (address: string): Promise<void> => useFiles(({ pictures }) => pictures.downloadImage(address));
  const openLink = handleRedirect({ host, shell, window, uin, showPicture });

  if (process.platform === "darwin") shell.Menu.setApplicationMenu(applicationMenu(shell, program));
  attachContextMenu(shell, window, savePicture);
  guardNavigation(window, openLink);
  askBeforeLeaving(shell, window);
  guardRequests(window, host, uin);
  acceptTrustedCertificates(window);
  // The next page may connect to another server, which only sends values that differ from the defaults.
  window.webContents.on("did-navigate", () => {
    host.settings.webPath = { ...defaultWebServices };
  });

  const notifications = createNotifications(shell, window, tray, host);
  const direct = directTransfers(host, shell, window);
  const onDisconnect = (): void => {
    notifications.breakBlink();
    direct.stopReceiving();
  };
  const handlers: Required<HostHandlers> = {
    ...windowHandlers(shell, window, program, tray, notifications),
    ...sessionHandlers(host, onDisconnect, watchIdleTime(shell.powerMonitor, send), openLink),
    ...settingsHandlers(host, () => {
      applySettings();
      if (!Number(host.settings.client_settings.EventsTrayBlinkOnTaskBar)) notifications.breakBlink();
    }),
    ...serverHandlers(host),
    ...storageHandlers(host, liveLogin),
    ...fileHandlers(useFiles),
    ...direct.handlers,
    ...logHandlers(shell.shell.openPath),
    ...ftpHandlers(host, shell, window),
    [CMD.ce_check_update]: async () => (await import("./updateCheck.ts")).checkUpdate(),
    [CMD.ce_plugin_msg]: (envelope) => plugins.receive(envelope),
  };

  return {
    run: (message) => runHostCommand(handlers, message, ({ code, params }) => ovError(code, params)),
    finishRecordings,
  };
}

function liveLogin(): LiveLogin | undefined {
  const { LoggedIn, UIN, host, port } = GetConnection()?.UserInfo ?? {};
  return LoggedIn && UIN && host && port ? { uin: UIN, host, port } : undefined;
}

const trayItems = ({ showProgram, closeHungProgram }: Program, send: SendToPage) => [
  { label: ovLang(3), click: showProgram },
  {
    label: ovLang(2),
    // Shows the window, because the user needs to log in again.
    click: () => {
      showProgram();
      send(CMD.ec_logout);
    },
  },
  {
    label: ovLang(1),
    // Shows the window, because the page may ask for confirmation.
    click: () => {
      showProgram();
      send(CMD.ec_close_program);
      void closeHungProgram();
    },
  },
];

const applicationMenu = (shell: Shell, program: Program) =>
  shell.Menu.buildFromTemplate([
    {
      label: "Application",
      submenu: [
        { label: "About Orvane Client", role: "about" },
        { type: "separator" },
        { label: "Quit", accelerator: "Command+Q", click: () => void program.closeProgram() },
      ],
    },
    {
      label: "Edit",
      submenu: [
        { label: "Undo", accelerator: "Command+Z", role: "undo" },
        { label: "Redo", accelerator: "Shift+Command+Z", role: "redo" },
        { type: "separator" },
        { label: "Cut", accelerator: "Command+X", role: "cut" },
        { label: "Copy", accelerator: "Command+C", role: "copy" },
        { label: "Paste", accelerator: "Command+V", role: "paste" },
        { label: "Select All", accelerator: "Command+A", role: "selectAll" },
      ],
    },
  ]);
