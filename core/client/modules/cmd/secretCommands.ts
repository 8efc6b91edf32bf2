import { clientCommands } from "./clientCommands.ts";
import { serverCommands } from "./serverCommands.ts";

/** Commands that contain passwords, tokens or session keys. Only their code and length may be logged or shown. */
const secretCommands: ReadonlySet<string> = new Set([
  serverCommands.sc_login,
  serverCommands.sc_token_created,
  serverCommands.sc_change_server,
  clientCommands.cs_login_by_token,
  clientCommands.cs_login,
  clientCommands.cs_register_new_user,
  clientCommands.cs_set_account_password,
  clientCommands.cs_join_txt_channel,
  clientCommands.cs_create_txt_channel,
  clientCommands.cs_adm_create_user,
  clientCommands.cs_adm_set_user_password,
  clientCommands.cs_adm_check_user_pwd,
  clientCommands.cs_adm_get_ad_users_list,
  clientCommands.cs_adm_add_auto_conf,
  clientCommands.cs_adm_update_auto_conf,
  clientCommands.cs_adm_change_orvane_server,
]);

export function isSecretCMD(code: string): boolean {
  return secretCommands.has(code);
}

/** Returns the body of a command without the password of the server's relay, so that it can be logged or shown. */
export function withoutCredential(body: string): string {
  return body.replace(/"Credential"\s*:\s*"(?:[^"\\]|\\.)*"/g, '"Credential":"<hidden>"');
}
