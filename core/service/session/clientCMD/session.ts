import { usageCounters } from "../../../client/modules/cmd/usageCounters.ts";
import { error, info } from "../../quorlConsole.ts";
import { StringToObj } from "../../text.ts";
import { type CommandRows, wholeNumber } from "./rows.ts";

/** Session commands, the user's own account, and reports of the client. The login commands are in login.ts. */
export const sessionRows = {
  cs_login_done: "",
  cs_ping: "",
  cs_ping2: "",
  cs_quit: (_args, connection) => {
    info("Sendquit");
    // The server may not close the connection by itself. The delay lets the command be sent first.
    setTimeout(() => connection.CloseConnection(true), 100);
    return "";
  },
  cs_set_state: "State=1",
  cs_set_account_password: "OldPass=1$ NewPass=2$",
  cs_get_random_uin: "",
  cs_create_token: ([where, link, type, expired, bindIP, bindCID]) => ({
    Where: where ?? "",
    Link: link ?? "",
    Type: wholeNumber(type) || 0,
    Expired: expired ?? "01.01.3000.00.00.00",
    BindIP: bindIP ?? true,
    BindCID: bindCID ?? true,
  }),
  cs_stat: ([counters]) => statistics(counters),
  cs_browser_info: "BrowserName=1 BrowserVersion=2 BrowserDevice=3 BrowserOS=4",
  cs_get_options_preset: "ID=1",
  cs_get_delayed_commands: "ChangeID=1",
  cs_get_custom_menu: "",
  cs_halt_cid: "CIDS=1",
  cs_kill_cid: "CIDS=1",
  cs_send_messages_buffer: ([buffer]) => JSON.stringify(buffer),
  cs_web_support_i_am_busy: "UIN=1 UINTalkNow=2",
} satisfies CommandRows;

/** All fields of the usage report, since the server accepts no others. */
const reportDefaults: Record<string, unknown> = {
  ...Object.fromEntries(usageCounters.map((name) => [name, 0])),
  cl_hid: "",
  cl_os: "Windows 7",
  cl_v: "6.0",
  cl_lng: "ru",
  cl_plg: "",
  cl_skin: "Classic",
  cl_adm: false,
  cl_ad: false,
  cl_portable: false,
  cl_instpath: 2,
  cl_t: "android",
};

function statistics(text: unknown): object | undefined {
  const counters = StringToObj(text);
  if (!counters) {
    error("STAT ERROR. Incorrect data");
    return undefined;
  }
  return Object.fromEntries(Object.entries(reportDefaults).map(([name, value]) => [name, counters[name] || value]));
}
