import "@vaadin/button";
import { html } from "lit";
import { unsafeHTML } from "lit/directives/unsafe-html.js";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { drawQR } from "../../../modules/ovtools/ovRenderer/codes.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { WindowView } from "../../service/views.ts";
import { toolButton } from "../../ui/elements.ts";
import { awaitResult, endResultWait } from "../../ui/keyboardFocus.ts";
import { askText } from "../../ui/overlays.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { text } from "../../ui/texts.ts";

/** The phone's client is registered for this URL. */
const phoneAddress = "orvane://login";

/** Shows a QR code with which the user logs in on their phone. */
export function createWindow(root: RootScope): WindowView<"QrCode"> {
  async function open(): Promise<void> {
    const password = await askText({
      title: text("qrCode.title"),
      label: text("profile.yourPassword"),
      secret: true,
      confirm: text("ok"),
      cancel: text("cancel"),
    });
    if (!password) return;
    awaitResult();
    try {
      const [payload, serverId] = await askHost(CMD.ce_encode_qrcode_json, login(password));
      show(`${phoneAddress}/?id=${serverId}&o=${payload}`);
    } catch (failure) {
      endResultWait();
      root.$broadcast("ErrorMsg", ["client", (failure as Error).message]);
    }
  }
  return { show: () => void open() };
}

function login(Pwd: string) {
  const { Host, Port, AltHost, AltPort } = ovConst.ServerInfo;
  const { PortNode, HTTPS, Domain, UIN } = ovConst.UserInfo;
  const { servPwd, rm } = ovConst.LoginInfo;
  return {
    Addr: Host ?? "",
    Port: Port ?? "",
    AddrAlt: AltHost ?? "",
    PortAlt: AltPort ?? "",
    NodePort: PortNode,
    SSL: Boolean(HTTPS),
    Domain,
    Login: UIN,
    Pwd,
    ServerPwd: servPwd,
    rm,
  };
}

function show(code: string): void {
  const close = () => box.close();
  const box = new PageWindow({ id: "__qr_code_mobile__", width: 360, leave: close });
  const picture = drawQR(code, text("qrCode.title")).text;
  box.draw({
    title: text("qrCode.title"),
    tools: toolButton({ icon: "times", label: text("close"), run: close }),
    body: html`<div class="ov-phone-code">${unsafeHTML(picture)}</div>`,
    buttons: html`<vaadin-button theme="primary" autofocus @click=${close}>${text("close")}</vaadin-button>`,
  });
}
