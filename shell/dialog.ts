import { isTested, onOrder, record } from "./calls.ts";
import type { Box, BoxAnswer } from "./page/contract.ts";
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

/** Answers that a test gave beforehand, first in, first out. */
const answers: object[] = [];
onOrder("dialog", (answer: object) => answers.push(answer));

/**
 * Boxes open inside the page, or in a window of their own when the program has none. Where that can't be, the text goes to
 * the console and the answer is the safe one.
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
  return window.webContents
    .ask("box", { title, message, detail, buttons, defaultId, cancelId, ...(input === undefined ? {} : { input }) })
    .catch(() => ({ response: cancelId, input: "" }))
    .finally(() => own?.close());
}

async function openBoxWindow(title: string): Promise<BrowserWindow> {
  const window = new BrowserWindow({ width: 600, height: 400 });
  await window.loadURL(`data:text/html,<title>${encodeURIComponent(title || "Orvane")}</title>`);
  return window;
}

/** The first argument may be the window that the box belongs to. */
const optionsOf = <Options>(args: unknown[]): Options => args.at(-1) as Options;

async function askForPaths(call: string, options: FileOptions): Promise<object> {
  const { title = "", message = "", defaultPath = "", buttonLabel = "OK" } = options;
  const what = options.properties?.includes("openDirectory") ? "Path of the folder" : "Path of the file";
  const box = {
    title: title || message || what,
    message: title && message,
    buttons: ["Cancel", buttonLabel],
    defaultId: 1,
  };
  const answer = await ask(call, options, { ...box, input: defaultPath });
  if (!("response" in answer)) return { canceled: false, ...answer };
  const path = answer.response === 1 ? answer.input.trim() : "";
  return { canceled: !path, filePath: path, filePaths: path ? [path] : [] };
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
