import { CMD, commandCode } from "../../../modules/cmd/cmd.ts";
import { isSecretCMD } from "../../../modules/cmd/secretCommands.ts";
import { analyzeText, render as renderCalls } from "../../../modules/ovtools/media/webrtcLogAnalyzer.ts";
import { askHost, tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { ServerRequestCode } from "../../../modules/ovtools/other/commands.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import type { TextNumber } from "../../../modules/ovtools/ovService/base/texts.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import type { TerminalCommand } from "../../../modules/ovtools/ovTerminal/engine.ts";
import { ovConst } from "../../service/ovConst.ts";
import { askConfirmation, askText } from "../../ui/overlays.ts";
import { type TextKey, text } from "../../ui/texts.ts";

export interface PageCommand extends TerminalCommand {
  /** What the command does, what it is useful for, and an example. */
  help: readonly [what: TextNumber, purpose?: TextNumber, example?: TextNumber];
}

export interface TerminalView {
  print(line: string): void;
  clear(): void;
  wrap(on: boolean): void;
  showList(): void;
  showHelp(name: string): void;
}

const { all, cmd, off } = ovConst.traffic_type;
const onlyDate = /^(\d\d)\.(\d\d)\.(\d{4})$/;

/** The commands of the terminal, in the order of their list. */
export function terminalCommands(root: RootScope, view: TerminalView): Record<string, PageCommand> {
  const { print } = view;
  const confirm = (message: TextKey) =>
    askConfirmation({ message: text(message), confirm: text("yes"), cancel: text("no") });
  const printError = (failure: unknown) => print(`Error: ${(failure as Error).message}`);

  let listening: AbortController | undefined;
  function watchTraffic(mode: number): void {
    root.$broadcast("traffic_view", [mode]);
    if (mode === off) {
      listening?.abort();
      listening = undefined;
    } else if (!listening) {
      listening = new AbortController();
      const { signal } = listening;
      const show = (isIncoming: boolean, text: string) =>
        print(`${isIncoming ? " IN  " : " OUT "}${ovConst.SessionID ? text.replace(ovConst.SessionID, "") : text}`);
      root.$on("traffic_log", (_event, args) => show(...args), { signal });
    }
  }

  const ping = () =>
    new Promise<number>((resolve) => {
      const sent = performance.now();
      const arrived = () => resolve(Math.round(performance.now() - sent));
      root.SendCMDToServer([CMD.cs_ping2, ovConst.SessionID, arrived]);
    });

  async function latency(): Promise<void> {
    const times: number[] = [];
    while (times.length < 5) times.push(await ping());
    const average = Math.round(times.reduce((sum, time) => sum + time, 0) / times.length);
    const line = `min ${Math.min(...times)} / avg ${average} / max ${Math.max(...times)} ms`;
    print(`${text("terminal.latency")} ${line}`);
  }

  async function getToken(): Promise<void> {
    const { SessionID, UserInfo, tokenTypes } = ovConst;
    const password = await askText({
      title: text("terminal.token"),
      label: text("profile.yourPassword"),
      secret: true,
      confirm: text("ok"),
      cancel: text("cancel"),
    });
    if (!password) return;
    root.SendCMDToServer([
      CMD.cs_adm_check_user_pwd,
      SessionID,
      UserInfo.UIN,
      password,
      ({ Result }) => {
        if (Result !== 0) {
          print(Result === 6 ? text("profile.wrongPassword") : `${text("profile.passwordNotChecked")} ${Result}`);
          return;
        }
        const printToken = ({ Token }: { Token: string }) => print(`token: ${Token}`);
        Object.assign(printToken, { tokenWhere: "chat", tokenType: tokenTypes.ONETIME });
        const expires = ovService.tokenExpireUTC(1);
        root.SendCMDToServer([CMD.cs_create_token, SessionID, "chat", "", 0, expires, false, false, printToken]);
      },
    ]);
  }

  async function dropUsers(): Promise<void> {
    const { dbConnect } = root;
    if (!(await confirm("terminal.askDropUsers")) || !dbConnect) return;
    try {
      await dbConnect.drop();
      root.$broadcast("lockInterface");
      setTimeout(() => location.reload(), 777);
    } catch (failure) {
      printError(failure);
    }
  }

  async function dumpStorage(name = ""): Promise<void> {
    const names: Readonly<Record<string, string>> = ovConst.storageOpts;
    const key = name.toUpperCase();
    if (!name) {
      print(text("terminal.dumpUsage"));
      print(Object.keys(names).join(", "));
    } else if (!names[key]) {
      print(`${text("terminal.unknownKey")} ${name}`);
    } else {
      const value = await root.Storage.COMMON.load("", "", names[key]);
      const shown = typeof value === "string" ? value : value && JSON.stringify(value);
      print(`${key} = ${shown || text("terminal.empty")}`);
    }
  }

  function sendRaw(code = "", ...args: string[]): void {
    if (!code) {
      print(text("terminal.cmdUsage"));
      return;
    }
    // Codes have four digits. Users may leave out leading zeros.
    const padded = code.padStart(4, "0");
    if (!/^\d{4}$/.test(padded) || !commandCode(padded)) {
      console.warn(`SendCMDToServer:${code} not found!`);
      return;
    }
    const show = (answer: unknown) => print(isSecretCMD(padded) ? "(secret)" : JSON.stringify(answer));
    root.SendCMDToServer([padded as ServerRequestCode, ovConst.SessionID, ...args, show as never]);
  }

  function status(): void {
    const { SessionID, UserInfo, ServerInfo } = ovConst;
    print("transport : desktop host");
    print(`session   : ${SessionID}`);
    print(`uin       : ${UserInfo.UIN} (${UserInfo.Nick})`);
    print(`server    : ${ServerInfo.ID ?? "-"}`);
  }

  async function devices(): Promise<void> {
    for (const { kind, label, deviceId } of await navigator.mediaDevices.enumerateDevices()) {
      print(`${kind} : ${label || deviceId}`);
    }
  }

  async function analyzeCalls(day = ""): Promise<void> {
    if (["help", "-h", "--help", "?"].includes(day)) {
      print("analyzecall — analyze WebRTC call logs");
      print("  analyzecall              analyze today's log");
      print("  analyzecall <dd.mm.yyyy> analyze log for specific date");
      print("                           example: analyzecall 15.06.2026");
      print("  analyzecall help         show this help");
      return;
    }
    const [, date = "", month = "", year = ""] = onlyDate.exec(day) ?? [];
    const now = new Date();
    const requestedDay = day
      ? new Date(Number(year), Number(month) - 1, Number(date))
      : new Date(now.getFullYear(), now.getMonth(), now.getDate());
    if (day && !year) {
      print("Invalid date. Use dd.mm.yyyy (e.g. 15.06.2026), or 'analyzecall help'.");
      return;
    }
    if (day && (requestedDay.getMonth() !== Number(month) - 1 || requestedDay.getDate() !== Number(date))) {
      print(`Invalid date: ${day}`);
      return;
    }
    const label = day || "today";
    print(`Fetching log for ${label}...`);
    const sessions = analyzeText(await readDay(requestedDay));
    if (sessions.length) for (const line of renderCalls(sessions)) print(line);
    else print(`No call sessions found in log for ${label}.`);
  }

  return {
    wrap: {
      help: [1025, 1026],
      run(mode) {
        const on = mode !== "off";
        view.wrap(on);
        print(`soft wrap: ${on ? "ON" : "OFF"}`);
      },
    },
    list: { help: [1018], run: () => view.showList() },
    help: { help: [1023, undefined, 1024], args: "<command>", run: (...name) => view.showHelp(name.join(" ").trim()) },
    opendevtools: { help: [1027, 1028], run: () => tellHost(CMD.ce_open_dev_tool) },
    logs: {
      help: [1029, 1030],
      run() {
        tellHost(CMD.ce_open_logs_folder);
        print("opening today's logs folder");
      },
    },
    ping: { help: [1011, 1012], run: async () => print(`pong ${await ping()}ms`) },
    cleardialogscash: {
      help: [1031, 1032],
      run: async () =>
        (await confirm("terminal.askClearDialogs")) &&
        root.Storage.COMMON.remove("", "", ovConst.storageOpts.DIALOG_LIST),
    },
    sendstat: { help: [1033, 1034], run: () => print(`sended: ${root.$broadcast("sendStat") ?? ""}`) },
    clear: { help: [1010], run: () => view.clear() },
    deletelocalusersdb: { help: [1036, 1037], run: () => void dropUsers() },
    "traffic cmd": {
      help: [1038, 1039],
      run() {
        print("+ Enabled traffic view ONLY CMD");
        watchTraffic(cmd);
      },
    },
    "traffic all": {
      help: [1040, 1041],
      run() {
        print("+ Enabled traffic view VERBOSE");
        watchTraffic(all);
      },
    },
    "traffic close": {
      help: [1042],
      run() {
        print("- Disable all traffic view");
        watchTraffic(off);
      },
    },
    reloadclient: { help: [1043, 1044], run: () => void ovService.reloadClientDialog() },
    gettoken: { help: [1045, 1046], run: () => void getToken() },
    "hotkeys debug on": {
      help: [1047, 1048],
      run() {
        root.hotKeyDispatcher.debug(true);
        print("Hotkeys debugger ENABLED");
      },
    },
    "hotkeys debug off": {
      help: [1049],
      run() {
        root.hotKeyDispatcher.debug(false);
        print("Hotkeys debugger DISABLED");
      },
    },
    "hotkeys show list": {
      help: [1050, 1051],
      run() {
        print("Hotkeys info was showed in developer tool console");
        root.hotKeyDispatcher.showPresetList();
      },
    },
    status: { help: [1052, 1053], run: status },
    latency: { help: [1058, 1059], run: () => void latency() },
    "cache stats": {
      help: [1064, 1065],
      run() {
        print(text("terminal.storage"));
        print(`IndexedDB: ${root.dbConnect?.dbName || "-"}`);
      },
    },
    clearavatars: {
      help: [1092, 1093],
      run: () =>
        root.$broadcast("clearAvatarsCache", [
          (isCleared) => print(text(isCleared ? "terminal.avatarsCleared" : "terminal.avatarsNotCleared")),
        ]),
    },
    storagedump: { help: [1067, 1068, 1069], args: "<key>", run: (name) => void dumpStorage(name).catch(printError) },
    mediadevices: { help: [1070, 1071], run: () => void devices().catch(printError) },
    cmd: { help: [1073, 1074, 1075], args: "<code> [args]", run: sendRaw },
    theme: {
      help: [1076, 1077, 1078],
      args: "<dark|light>",
      run(theme) {
        document.body.classList.toggle("dark", theme === "dark");
        print(`theme: ${theme === "dark" ? "dark" : "light"}`);
      },
    },
    analyzecall: {
      help: [1013, 1014, 1015],
      args: "<dd.mm.yyyy>",
      run: (day) => void analyzeCalls(day).catch(printError),
    },
  };
}

/** Returns the log of a day. The host sends it in chunks, the last one first. */
async function readDay(day: Date): Promise<string> {
  const chunks: string[] = [];
  for (let end: number | undefined; end !== 0; ) {
    const chunk = await askHost(CMD.ce_get_logs_files, day.getTime(), end);
    if (!chunk) break;
    chunks.unshift(chunk.text);
    end = chunk.start;
  }
  return chunks.join("");
}
