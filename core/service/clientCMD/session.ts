import { error, info } from "../quorlConsole.ts";
import { isObject } from "../text.ts";
import { type CommandRows, wholeNumber } from "./rows.ts";

/** Keeping and ending a session, the user's own account, and reports of the client. The logins are in login.ts. */
export const sessionRows = {
  cs_login_done: "",
  cs_ping: "",
  cs_ping2: "",
  cs_quit: (_args, connection) => {
    info("Sendquit");
    // The line still has to leave; a server that doesn't close by itself is not waited for.
    setTimeout(() => connection.CloseConnection(true), 100);
    return "";
  },
  cs_set_state: "State=1",
  cs_set_account_password: "OldPass=1 NewPass=2",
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

/** What the usage report counts. */
const counterNames = `
  n_voice n_video l_voice l_video n_msg_img n_msg_smile n_msg_conf_link n_msg_local_net_link n_msg_user_link n_msg_font
  n_msg_action n_msg_myfiles n_msg_publicfiles n_conf_msg n_conf_create n_conf_enter n_conf_invites n_priv_msg
  n_pers_msg n_alert_msg n_brdcst_msg n_bbs n_file n_file_offline n_file_exp n_file_drag n_file_ctrlc n_file_direct
  n_file_serv n_ohis n_opr n_vpr n_omyf n_opf n_ign_view n_ign_add n_ign_del n_ign_mod n_opriv n_frcvd n_ocomp n_cexp
  n_cimp n_creategrp n_delgrp n_addcnt n_rengrp n_delcnt adm_ban adm_kick adm_disconnect adm_halt adm_blockuin
  adm_block_ip adm_block_mac adm_ren_conf adm_set_topic n_state n_opt n_cons n_hlp n_accmng n_accmng_enter
  n_accmng_recall n_accmng_newuser n_fnd n_fnd_ext n_srv_spell n_srv_ctrlspace n_srv_beep n_srv_stayontop n_srv_transp
  n_srv_fastmsg n_srv_block`;

const reportDefaults: Record<string, unknown> = {
  ...Object.fromEntries(
    counterNames
      .trim()
      .split(/\s+/)
      .map((name) => [name, 0]),
  ),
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
  let counters: unknown;
  try {
    counters = JSON.parse(String(text));
  } catch {
    error("STAT ERROR. Incorrect data");
    return undefined;
  }
  const known = isObject(counters) ? counters : {};
  return Object.fromEntries(Object.entries(reportDefaults).map(([name, value]) => [name, known[name] || value]));
}
