/**
 * Counts how the client is used, for each server and user, and sends the counters to the chat server once a week. They
 * contain neither texts nor the names of other users.
 */
import { ovConst } from "../../../source/service/ovConst.ts";
import type { ClientInformation, ListId, UserKey } from "../../cmd/channelRecords.ts";
import { CMD } from "../../cmd/cmd.ts";
import { aboutType } from "../ovRenderer/messageTypes.ts";
import { ovService } from "../ovService/ovServices.ts";
import type { RootScope } from "./ovComponents.ts";
import { newStatistics, type StatisticsRecord } from "./statisticsRecord.ts";

declare module "./ovComponents.ts" {
  interface PageEvents {
    setStatValue(name: string, value?: unknown, replace?: boolean): void;
    saveStat(server: ListId, uin: UserKey): void;
    /** Sends the statistics now. Returns the client's name in the report. */
    sendStat(): string;
  }
}

const reportEveryDays = 7;
const reportDelayMs = 30 * 60_000;

export class OvStatistics {
  readonly #root: RootScope;
  readonly #record: StatisticsRecord = newStatistics();
  #ready = false;

  constructor(root: RootScope) {
    this.#root = root;
    root.$on("setStatValue", (_, [name, value, replace]) => this.setValue(name, value, replace));
    root.$on("saveStat", (_, [server, uin]) => void this.saveStat(server, uin));
    root.$on("sendStat", () => this.#report());
  }

  /** Whether the stored counters and the client information have been loaded. */
  isReady(): boolean {
    return this.#ready;
  }

  async loadStat(server: ListId, uin: UserKey): Promise<void> {
    if (!server) return;
    const stored = await this.#root.Storage.statistics.load(server, uin);
    if (ovService.isObject(stored)) Object.assign(this.#record, stored);
    const facts = await new Promise<ClientInformation>((resolve) => {
      this.#root.$broadcast("getSystemInfo", [resolve]);
    });
    const { UserInfo, Lang } = ovConst;
    Object.assign(
      this.#record,
      { cl_t: facts.Client, cl_lng: Lang },
      UserInfo.ServerVer && { cl_v: UserInfo.ServerVer },
    );
    const { last_update: last } = this.#record;
    if (last && Date.now() - new Date(String(last).replace(" ", "T")).getTime() >= reportEveryDays * ovConst.oneDay) {
      setTimeout(() => this.#report(), reportDelayMs);
    }
    this.#ready = true;
  }

  /** Resolves when the host has stored the counters, or if there is nothing to store. */
  async saveStat(server: ListId, uin: UserKey): Promise<void> {
    if (this.#ready && server) await this.#root.Storage.statistics.save(server, uin, this.#record);
  }

  /** Adds `value` to a counter, by default 1. Replaces members that aren't numbers. */
  setValue(name: string, value?: unknown, replace = false): void {
    if (this.#ready) this.#set(name, value, replace);
  }

  /** Counts a command exchanged with the server. */
  setValueByCMD(code: string, ...args: unknown[]): void {
    const name = counterOf(code, args);
    if (name) this.#set(name);
  }

  #set(name: string, value?: unknown, replace = false): void {
    const present = this.#record[name];
    if (typeof present === "number" && !replace) this.#record[name] = present + Number(value ?? 1);
    else if (present !== undefined && value !== undefined) this.#record[name] = value;
  }

  #report(): string {
    const facts = this.#root.clientSysInfo;
    if (!facts) return "";
    Object.assign(this.#record, {
      lo_hid: facts.HardwareID,
      lo_dt: ovService.formatDate(new Date(), "dd.mm.yyyy.hh.nn.ss"),
      lo_os: facts.OS,
      lo_ssl: 1,
      cl_t: facts.Client,
    });
    this.#root.SendCMDToServer([
      CMD.cs_stat,
      ovConst.SessionID,
      JSON.stringify(this.#record),
      (answer: unknown) => {
        if (ovService.isObject(answer)) Object.assign(this.#record, answer);
        this.#record.last_update = ovService.formatDate(new Date(), "yyyy-mm-dd hh:nn:ss");
      },
    ]);
    return `Orvane-${facts.Ver}(${facts.HardwareID})[${facts.serverHWID}]`;
  }
}

function counterOf(code: string, [first, second]: unknown[]): string | undefined {
  switch (code) {
    case CMD.cs_private_msg:
      return ofMessage(second, "n_priv_msg");
    case CMD.cs_put_msg2txt_channel:
      return ofMessage(second, "n_conf_msg");
    case CMD.cs_join_txt_channel:
      return "n_conf_enter";
    case CMD.cs_create_txt_channel:
      return "n_conf_create";
    case CMD.cs_add_new_bbs:
      return "n_bbs";
    case CMD.cs_get_uin_info:
      return ovService.IM(second) ? "n_opr" : "n_vpr";
    case CMD.sc_media_call_accept: {
      const call = ovService.StringToObj(first);
      return ovService.isObject(call) && call.Video ? "n_video" : "n_voice";
    }
    case CMD.sc_grant_private_access:
      return "n_opriv";
    case CMD.sc_halt:
      return "adm_halt";
    default:
      return undefined;
  }
}

function ofMessage(json: unknown, textCounter: string): string | undefined {
  const message = ovService.StringToObj(json);
  if (!ovService.isObject(message)) return undefined;
  const { counts } = aboutType(Number(message.MsgType));
  return counts && { text: textCounter, picture: "n_msg_img" }[counts];
}
