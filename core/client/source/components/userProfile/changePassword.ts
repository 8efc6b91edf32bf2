import "@vaadin/button";
import { html } from "lit";
import { CMD } from "../../../modules/cmd/cmd.ts";
import type { AnswerCallback } from "../../../modules/ovtools/other/commands.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovConst } from "../../service/ovConst.ts";
import { sendReliably } from "../../service/reliableSend.ts";
import { toolButton } from "../../ui/elements.ts";
import { checkbox, textField } from "../../ui/fields.ts";
import { toast } from "../../ui/overlays.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { type TextKey, text } from "../../ui/texts.ts";

/**
 * Asks for the old and the new password and sends both to the server. If the server refuses them, its error is shown.
 */
export function changePassword(root: RootScope): void {
  const typed = { old: "", new: "" };
  let isShown = false;
  const box = new PageWindow({ id: "changePasswordWindow", width: 340, leave: () => box.close(), submit });

  function submit(): void {
    if (!typed.old.trim() || !typed.new.trim()) return;
    const { old: before, new: password } = typed;
    const changed: AnswerCallback<unknown> = () => {
      if (changed.cancelled) return;
      // A later error isn't the answer to this change.
      changed.cancelled = true;
      rememberPassword(root, password);
      toast(text("profile.passwordChanged"));
    };
    // Not every server confirms the change, but each can check a password.
    const check = () => {
      if (changed.cancelled) return;
      const { SessionID, UserInfo } = ovConst;
      const checked = ({ Result }: { Result?: number | undefined }) => void (Result === 0 && changed(undefined));
      root.SendCMDToServer([CMD.cs_adm_check_user_pwd, SessionID, UserInfo.UIN, password, checked]);
    };
    sendReliably(root, () => {
      if (changed.cancelled) return;
      root.SendCMDToServer([CMD.cs_set_account_password, ovConst.SessionID, before, password, changed]);
      // The server answers in order, so a confirmation would have arrived before this answer.
      root.SendCMDToServer([CMD.cs_ping2, ovConst.SessionID, check]);
    });
    box.close();
  }

  function draw(): void {
    const field = (name: keyof typeof typed, label: TextKey) =>
      textField({
        id: `${name}Password`,
        label: text(label),
        value: typed[name],
        secret: !isShown,
        change(value) {
          typed[name] = value;
          draw();
        },
      });
    const generate = () => {
      typed.new = newPassword();
      isShown = true;
      draw();
      // Lets the user copy the password, or save it with Enter.
      document.querySelector<HTMLInputElement>("#newPassword-input")?.select();
    };
    box.draw({
      title: text("profile.changePassword"),
      body: html`${field("old", "profile.oldPassword")}
        <div class="ov-form-row">
          ${field("new", "profile.newPassword")}
          ${toolButton({ icon: "key", label: text("profile.generatePassword"), run: generate })}
        </div>
        ${checkbox("showPasswords", text("profile.showPassword"), isShown, (checked) => {
          isShown = checked;
          draw();
        })}`,
      buttons: html`<vaadin-button @click=${() => box.close()}>${text("cancel")}</vaadin-button>
        <vaadin-button theme="primary" ?disabled=${!typed.old.trim() || !typed.new.trim()} @click=${submit}>
          ${text("save")}
        </vaadin-button>`,
    });
  }
  draw();
}

/** Uses the new password for reconnects and for the next start. */
function rememberPassword(root: RootScope, password: string): void {
  ovConst.LoginInfo.pwd = password;
  const { ctrlServersManager } = root.UNIT;
  // The login that the host has stored is no longer valid.
  ctrlServersManager.setAutoConnectInfo("", false, "");
  ctrlServersManager.saveLogin();
}

/** Without characters that are easily mistaken for each other. */
const passwordCharacters = "ABCDEFGHJKLMNPQRSTUVWXYZabcdefghijkmnpqrstuvwxyz123456789-._!@#%$&*";
const passwordLength = 12;

function newPassword(): string {
  let password = "";
  const bytes = new Uint8Array(1);
  while (password.length < passwordLength) {
    const [byte = 0] = crypto.getRandomValues(bytes);
    // Skips the last, incomplete range of bytes, which would favour the first characters.
    if (byte < 256 - (256 % passwordCharacters.length))
      password += passwordCharacters[byte % passwordCharacters.length];
  }
  return password;
}
