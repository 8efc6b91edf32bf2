import { mkdtempSync, rmSync } from "node:fs";
import { stat } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { basename, dirname, join, resolve } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import type { Box, BoxAnswer } from "./page/contract.ts";
import { paths } from "./paths.ts";
import { isTested, onOrder, record } from "./testHooks.ts";
import { BrowserWindow } from "./window.ts";

interface BoxOptions extends Partial<Box> {
  checkboxLabel?: string;
}

interface FileOptions {
  title?: string;
  message?: string;
  defaultPath?: string;
  buttonLabel?: string;
  properties?: string[];
}

/** Answers that a test has prepared, in order. */
const answers: object[] = [];
onOrder("dialog", (answer: object) => answers.push(answer));

/**
 * Shows a dialog inside the page, or in a window of its own if the program has none. If that fails, prints the text to
 * the console and returns the cancelling answer.
 */
async function ask(call: string, options: object, box: Partial<Box>): Promise<object | BoxAnswer> {
  record(`dialog.${call}`, options);
  const prepared = answers.shift();
  if (prepared) return prepared;
  const { title = "", message = "", detail = "", buttons = ["OK"], defaultId = 0, cancelId = 0, input } = box;
  const [present] = BrowserWindow.getAllWindows();
  const own = present || isTested ? undefined : await openBoxWindow(title).catch(() => undefined);
  const window = BrowserWindow.getFocusedWindow() ?? present ?? own;
  if (!window || window.webContents.isDestroyed()) {
    console.error([title, message, detail].filter(Boolean).join("\n"));
    return { response: cancelId, input: "" };
  }
  window.show();
  const question = { title, message, detail, buttons, defaultId, cancelId, ...(input === undefined ? {} : { input }) };
  const showBox = () => window.webContents.ask("box", question).catch(() => undefined);
  let answer = await showBox();
  // The browser's first page may be reloading.
  while (!answer && own && !own.isDestroyed()) {
    await wait(50);
    answer = await showBox();
  }
  own?.close();
  return answer ?? { response: cancelId, input: "" };
}

/**
 * Opens a window for a dialog before the program has one; the program ends after such dialogs. Uses a temporary data
 * folder, because the dialog may be about the profile: in use on another computer, or not writable.
 */
async function openBoxWindow(title: string): Promise<BrowserWindow> {
  const folder = mkdtempSync(join(tmpdir(), "orvane-box-"));
  process.once("exit", () => rmSync(folder, { recursive: true, force: true }));
  paths.userData = folder;
  const window = new BrowserWindow({ width: 600, height: 400 });
  await window.loadURL(`data:text/html,<title>${encodeURIComponent(title || "Orvane")}</title>`);
  return window;
}

/** The first argument may be the window that the dialog belongs to. */
const optionsOf = <Options>(args: unknown[]): Options => args.at(-1) as Options;

async function askForPaths(call: string, options: FileOptions): Promise<object> {
  const isForSaving = call === "showSaveDialog";
  const { title = "", message = "", defaultPath = "", buttonLabel = isForSaving ? "Save" : "OK" } = options;
  const offered = isForSaving ? resolve(homedir(), defaultPath) : defaultPath;
  const toOpen = options.properties?.includes("openDirectory") ? "Path of the folder" : "Path of the file";
  const what = isForSaving ? "Save as" : toOpen;
  const box = {
    title: title || message || what,
    message: title && message,
    buttons: ["Cancel", buttonLabel],
    defaultId: 1,
  };
  const answer = await ask(call, options, { ...box, input: offered });
  if (!("response" in answer)) return { canceled: false, ...answer };
  const typed = answer.response === 1 ? answer.input.trim() : "";
  let path = typed && resolveTypedPath(typed, offered);
  if (path && isForSaving) {
    if ((await statusOf(path))?.isDirectory()) path = join(path, basename(offered));
    if ((await statusOf(path)) && !(await mayReplace(path)))
      return askForPaths(call, { ...options, defaultPath: path });
  }
  return { canceled: !path, filePath: path, filePaths: path ? [path] : [] };
}

/**
 * Resolves a typed path relative to the suggested folder. Accepts "~" for the home folder, and the quotes or file URLs
 * that file managers copy.
 */
function resolveTypedPath(typed: string, offered: string): string {
  if (typed.startsWith("file:///")) return fileURLToPath(typed);
  const folder = /[\\/]$/.test(offered) ? offered : dirname(offered);
  const path = typed.replace(/^(["'])(.+)\1$/, "$2");
  return resolve(homedir(), folder, path.replace(/^~(?=[\\/]|$)/, homedir()));
}

const statusOf = (path: string) => stat(path).catch(() => undefined);

async function mayReplace(path: string): Promise<boolean> {
  const title = "There is such a file already. Replace it?";
  const box = { title, message: path, buttons: ["Cancel", "Replace"] };
  const answer = await ask("showMessageBox", box, box);
  return "response" in answer && answer.response === 1;
}

export const dialog = {
  showMessageBox: async (...args: unknown[]) => {
    const options = optionsOf<BoxOptions>(args);
    return { checkboxChecked: false, ...(await ask("showMessageBox", options, options)) };
  },
  showErrorBox: (title: string, content: string) => {
    void ask("showErrorBox", { title, content }, { title, message: content });
  },
  showOpenDialog: (...args: unknown[]) => askForPaths("showOpenDialog", optionsOf(args)),
  showSaveDialog: (...args: unknown[]) => askForPaths("showSaveDialog", optionsOf(args)),
};
