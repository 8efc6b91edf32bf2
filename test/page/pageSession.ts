import { after } from "node:test";
import { setTimeout as pause } from "node:timers/promises";
import type { HostBridge } from "../../core/client/modules/cmd/bridge.ts";
import { CMD } from "../../core/client/modules/cmd/cmd.ts";
import { CtrlServersManager } from "../../core/client/modules/controllers/ctrlServersManager.ts";
import { OvConnect } from "../../core/client/modules/controllers/ovConnect.ts";
import { askHost } from "../../core/client/modules/ovtools/other/askHost.ts";
import "../../core/client/modules/ovtools/ovService/members.ts";
import { type EventName, ovComponents } from "../../core/client/modules/ovtools/other/ovComponents.ts";
import { OvStorage } from "../../core/client/modules/ovtools/other/ovStorage.ts";
import type { ChatMessageRecord } from "../../core/client/modules/ovtools/ovRenderer/messageRecord.ts";
import { createCommandGateway } from "../../core/client/source/components/main/commandGateway.ts";
import { keepAlive } from "../../core/client/source/components/main/keepAlive.ts";
import { rightsHooks } from "../../core/client/source/components/main/rightsHooks.ts";
import { OvCmdParser } from "../../core/client/source/service/ovCmdParser/index.ts";
import { ovConst } from "../../core/client/source/service/ovConst.ts";
import type { UserRecord } from "../../core/client/source/service/serverMessages/people.ts";
import { session } from "../../core/client/source/service/session.ts";
import type { FrameName } from "../../core/client/source/service/views.ts";
import { loadClientSettings } from "../../core/service/host/clientSettings.ts";
import { type HostContext, runHostCommand } from "../../core/service/host/handlers.ts";
import { serverHandlers } from "../../core/service/host/serverHandlers.ts";
import { storageHandlers } from "../../core/service/host/storageHandlers.ts";
import { logLevel, SetLogLevel } from "../../core/service/quorlConsole.ts";
import { directSendWindowClient, GetConnection, KILL_ALL_CONNECTION } from "../../core/service/session/ovconnect.ts";
import { UniversalParser } from "../../core/service/session/web_client_connect.ts";
import type { DemoServer } from "../../demo/control.ts";
import { freshProfile } from "../host/freshProfile.ts";
import { until } from "../until.ts";
import { atOnce } from "./atOnce.ts";

const { root } = ovComponents;
type Listener = (message: never) => void;

/**
 * The page's command hub and the host's session in one process, connected to a real server. Only the views are missing:
 * `frames` has what they would show.
 */
export class PageSession {
  /** The message indexes in each dialog's frame, from top to bottom, by dialog ID. */
  readonly frames = new Map<string, number[]>();
  readonly shown: ChatMessageRecord[] = [];
  /** Commands sent to the server: the code and its arguments, without the session. */
  readonly sent: string[] = [];
  readonly users = new Map<number, UserRecord & { DisplayName: string }>();
  readonly #stopReconnect: () => void;
  #noticing: NodeJS.Timeout | undefined;
  readonly #waiting: [name: EventName, resolve: () => void][] = [];
  /** The user directory waits for this before it responds. */
  directory: Promise<void> = Promise.resolve();
  #current: [type: string, id: number] = ["UIN", -1];
  #frame: FrameName = "ChatFrame";

  constructor() {
    SetLogLevel(logLevel.ERROR);
    const profile = freshProfile();
    profile.start();
    after(async () => {
      this.end();
      await pause(600); // for the last save of the dialogs
      profile.remove();
    });
    // Reconnects immediately.
    Object.assign(ovConst, { reconnectTime: 50 });
    ovConst.ClientSettings.NetworkReconnectTime = 0;

    const listeners = new Map<string, Listener>();
    const tell = (channel: string, message: unknown) =>
      setImmediate(() => listeners.get(channel)?.(structuredClone(message) as never));
    const send: HostContext["send"] = (...message) => tell("ec_CMD", message);
    const host: HostContext = { settings: loadClientSettings(), servers: {}, send, setLanguage: () => {} };
    const login = () => {
      const { UIN, host, port } = GetConnection()?.UserInfo ?? {};
      return UIN && host && port ? { uin: UIN, host, port } : undefined;
    };
    const handlers = { ...serverHandlers(host, () => []), ...storageHandlers(host, login) };
    directSendWindowClient((record) => tell("sc_CMD", record));
    const run = (command: unknown) => runHostCommand(handlers, command, ({ message }) => message);
    globalThis.orvaneHost = {
      on: (channel: string, listener: Listener) => void listeners.set(channel, listener),
      fixZoom() {},
      invoke: async (_question: string, command: unknown) => structuredClone(await run(command)),
      send: (channel: string, message: unknown) => {
        if (channel === "ce_CMD") return void run(message);
        const [code = "", ...data] = String(message).split("\r");
        this.sent.push([code, ...data.slice(1)].join(" "));
        UniversalParser(code, data.join("\r"), (answer) => tell("scPostParser", answer));
      },
    } as unknown as HostBridge;
    const broadcast = root.$broadcast.bind(root) as (name: EventName, args?: unknown[]) => unknown;
    root.$broadcast = ((name: EventName, args?: unknown[]) => {
      const answer = broadcast(name, args);
      for (const waiting of this.#waiting.filter(([wanted]) => wanted === name)) {
        this.#waiting.splice(this.#waiting.indexOf(waiting), 1);
        waiting[1]();
      }
      return answer;
    }) as typeof root.$broadcast;
    const connect = new OvConnect(root);
    new OvStorage(root);
    const hub = new OvCmdParser(connect, root, { pace: atOnce });
    Object.assign(root, createCommandGateway(root, hub), rightsHooks(), {
      UNIT: { ctrlServersManager: new CtrlServersManager(root) },
      ErrorActions: {},
      HostErrors: {},
    });
    root.$broadcast("prepareHost");
    this.#stopReconnect = keepAlive(root, { connect, hub });
    this.#standForViews();
    this.#standForDirectory();
  }

  /** Logs in as after the first start, and waits until the dialogs are loaded. */
  async login(server: DemoServer, login: string): Promise<void> {
    this.#current = ["UIN", -1];
    this.#forget();
    const { ctrlServersManager } = root.UNIT;
    const address = { ServHost: "127.0.0.1", Port: server.port };
    if (ovConst.ServerInfo.Port !== server.port) {
      const entry = await askHost(CMD.ce_add_server, address.ServHost, address.Port, "Demo", "", "", "", "", false);
      ctrlServersManager.addServerInfo({ ...entry, ...address });
      ctrlServersManager.setCurrentServerByID(entry.ID);
      ovConst.ClientSettings.ServID = entry.ServerID;
    }
    const ready = this.event("sortDialogsList");
    root.SendCMDToServer([CMD.Login, login, login, "", false]);
    await ready;
  }

  /** Each test has its own server, on which the same numbers belong to other people and conferences. */
  #forget(): void {
    const { UIN } = ovConst.UserInfo;
    // The server of the previous test is gone, so its session must not be restored.
    session.change("out");
    root.$broadcast("clearPrivatesOnReconnect");
    root.$broadcast("getForwardTargets", [
      ({ confs }) => {
        for (const { UID } of confs) root.$broadcast("confLeaveUser", [{ UID, UINS: [UIN] }]);
      },
    ]);
    this.frames.clear();
  }

  /** Breaks the connection, and notifies the page immediately instead of at its next ping. */
  lose(server: DemoServer): void {
    const broken = GetConnection();
    server.cut();
    clearInterval(this.#noticing);
    this.#noticing = setInterval(() => {
      const present = GetConnection();
      if (present === broken) return;
      clearInterval(this.#noticing);
      if (!present) root.SendCMDToServer([CMD.Ping, ovConst.SessionID]);
    }, 5);
  }

  end(): void {
    clearInterval(this.#noticing);
    this.#stopReconnect();
    session.change("out");
    KILL_ALL_CONNECTION(true);
  }

  /** Resolves at the next event with this name. */
  event(name: EventName): Promise<void> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => reject(new Error(`Waited in vain for ${name}`)), 30_000);
      this.#waiting.push([
        name,
        () => {
          clearTimeout(timer);
          resolve();
        },
      ]);
    });
  }

  /** Waits until the condition holds. Otherwise the error shows the state. */
  async until(isSo: () => boolean, state?: () => unknown): Promise<void> {
    await until(() => `${isSo}: ${JSON.stringify(state?.())}`, isSo);
  }

  #standForViews(): void {
    const stored = new Map<string, string>();
    Object.assign(globalThis, {
      document: {
        getElementsByClassName: () => [],
        querySelectorAll: () => [],
        querySelector: () => null,
        hasFocus: () => true,
        getElementById: () => null,
        createElement: () => ({ focus() {}, remove() {} }),
        body: { append() {} },
      },
      getSelection: () => null,
      localStorage: {
        getItem: (key: string) => stored.get(key) ?? null,
        setItem: (key: string, value: string) => void stored.set(key, value),
        removeItem: (key: string) => void stored.delete(key),
      },
    });
    Object.assign(root, {
      loginFormHidden: true,
      GetChatType: () => this.#current[0],
      GetChatID: () => this.#current[1],
      GetChatTypeID: () => this.#current.join("-"),
      SetPrivate: (uin: number) => {
        this.#current = ["UIN", uin];
      },
      SetConf: (uid: number) => {
        this.#current = ["UID", uid];
      },
      SetHistoryChannel: (uid: number) => {
        this.#current = ["HUID", uid];
      },
      visibleFrame: () => this.#frame,
      showWelcome() {},
    });
    root.$on("setChatViewAndTools", (_event, [{ frame = "ChatFrame" }]) => {
      this.#frame = frame;
      if (frame === "ChatFrame") root.$broadcast("showChatFrame", ["", root.GetChatTypeID()]);
    });
    const frame = (id: string) => {
      const held = this.frames.get(id) ?? [];
      this.frames.set(id, held);
      return held;
    };
    const remove = (id: string, indexes: number[]) =>
      this.frames.set(
        id,
        frame(id).filter((index) => !indexes.includes(index)),
      );
    root.$on("addChatMessage", (_event, [message]) => {
      this.shown.push(message);
      const partner = Number(message.UINFrom) === Number(ovConst.UserInfo.UIN) ? message.UINTo : message.UINFrom;
      const held = frame(message.UID ? `UID-${message.UID}` : `UIN-${partner}`);
      if (message.History) held.unshift(message.Idx);
      else held.push(message.Idx);
    });
    root.$on("removePrivateFromDialogs", (_event, [uin]) => void this.frames.delete(`UIN-${uin}`));
    root.$on("removeConfFromDialogs", (_event, [uid]) => void this.frames.delete(`UID-${uid}`));
    root.$on("clearPrivateMessages", (_event, [uin, indexes]) => void remove(`UIN-${uin}`, indexes));
    root.$on("clearConfMessages", (_event, [uid, indexes]) => void remove(`UID-${uid}`, indexes));
  }

  /** Replaces the user directory, without its database. */
  #standForDirectory(): void {
    const find = (uin: number | string) =>
      this.users.get(Number(uin)) ?? { UIN: Number(uin), DisplayName: "noNameUser" };
    root.$on("initDB", (_event, [, done]) => {
      setImmediate(done);
      return true;
    });
    root.$on("setAllUsersInfo", (_event, [users]) => {
      for (const user of users) this.users.set(Number(user.UIN), { ...user, DisplayName: user.DisplayName ?? "" });
    });
    root.$on("getUserSmallInfo", (_event, [uin]) => find(uin));
    root.$on("getInfoByUserUINs", (_event, [uins, done]) => {
      const list = Array.isArray(uins) ? uins : String(uins).split(",");
      void this.directory.then(() => setTimeout(() => done(list.map((uin) => find(uin))), 20));
    });
    root.$on("getConfUins", (_event, [, done]) => done([]));
  }
}
