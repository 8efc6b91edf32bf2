import { app, dialog, shell } from "electron";
import { logLevel, SetLogLevel } from "./service/quorlConsole.ts";

const minElectronVersion = 39;
const downloadPage = "https://orvane.example/download";

SetLogLevel(process.env.ORVANE_LOG === "full" ? logLevel.L_Full : logLevel.INFO);
if (Number.parseInt(process.versions.electron ?? "0", 10) >= minElectronVersion) {
  const { startUp } = await import("./startUp.ts");
  startUp();
} else {
  // An update can put new code into an old Electron. That code must not touch the profile.
  app.whenReady().then(askForFullInstallation);
}

async function askForFullInstallation(): Promise<void> {
  const { response } = await dialog.showMessageBox({
    type: "error",
    title: "Update requires full reinstall",
    message: "Full installation required",
    detail: [
      "This Orvane client update requires a newer runtime.",
      "Your installed version is outdated and cannot run this update.",
      `Please download and run the full client installer:\n${downloadPage}`,
    ].join("\n\n"),
    buttons: ["Open download page", "OK"],
    defaultId: 0,
    cancelId: 1,
    noLink: true,
  });
  if (response === 0) await shell.openExternal(downloadPage);
  app.quit();
}
