import { html } from "lit";
import type { UpdateEnd } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { DownloadUploadManager } from "../../../modules/ovtools/files/downloadUploadManager.ts";
import { askHost, tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import type { WindowView } from "../../service/views.ts";
import { ask } from "../../ui/overlays.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { text, words } from "../../ui/texts.ts";
import { serverChoices } from "../serverManager/serverChoices.ts";

declare module "../../service/views.ts" {
  interface ViewParameters {
    /** The user has asked for the update; otherwise the server lets nobody in without it. */
    Update: "wanted";
  }
}

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** The update that the server has told of isn't there. */
    updateWithdrawn(): void;
  }
}

const { WrongServerVersion } = CMD.Errors;

/** Fetches the newer client; the host installs it at the next start, which begins at once. */
export function createWindow(root: RootScope): WindowView<"Update"> {
  const manager = new DownloadUploadManager(root, { name: "Update" });
  manager.listen(root);
  let box: PageWindow | undefined;
  let isWanted = false;
  let isMissing = false;

  function show(wanted?: "wanted"): void {
    if (box) return;
    isWanted = wanted !== undefined;
    isMissing = false;
    box = new PageWindow({ id: "UpdateWindow", width: 350, leave: () => {} });
    box.draw({ body: html`<p>${ovService.Lang(613)}</p>${manager.strip.element}` });
    manager.downloadUrl("", { downloadUpdate: true });
  }

  function hide(): void {
    box?.close();
    box = undefined;
    manager.strip.clear();
  }

  function finish({ ok, problem }: UpdateEnd): void {
    if (!box) return;
    hide();
    const proceed = () => {
      if (!isWanted) root.$broadcast("showLogin");
    };
    if (ok) {
      restart();
    } else if (isMissing) {
      if (isWanted) root.$broadcast("updateWithdrawn");
      // Servers tell their version to the host alone.
      const versions = [root.clientSysInfo?.Ver ?? "?", "?"];
      root.$broadcast("ErrorMsg", [WrongServerVersion, ovService.Error(WrongServerVersion), versions, proceed]);
    } else {
      if (problem) root.$broadcast("shortErrorMsg", [problem]);
      proceed();
    }
  }

  /** An update is a program, and any computer of the network can answer the search for servers. */
  async function mayUpdate(): Promise<boolean> {
    if (await askHost(CMD.ce_was_logged_in, ovConst.ServerInfo.ID ?? "").catch(() => false)) return true;
    const { servers, chosen } = serverChoices(root);
    return ask({
      message: text("update.stranger", servers.find(({ id }) => id === chosen)?.label ?? ""),
      confirm: ovService.Lang(1118),
      cancel: words.cancel,
    });
  }

  /** The new client logs in by itself when this one was to do so. */
  function restart(): void {
    const { login, pwd, rm, servPwd } = ovConst.LoginInfo;
    if (rm && login) {
      root.UNIT.ctrlServersManager.setAutoConnectInfo(pwd, true, servPwd);
      root.$broadcast("addServerOnSuccessConnect", [ovConst.ServerInfo.ID ?? ""]);
    }
    tellHost(CMD.ce_restart_client);
  }

  root.$on("updateDownloaded", (_event, [end]) => finish(end));
  root.$on("on_file_download_file_not_found", (_event, [url]) => {
    isMissing ||= url.includes("/updates/");
  });
  return {
    show,
    hide,
    events: {
      async DownloadClientUpdate({ PortNode, HTTPS }) {
        Object.assign(ovConst.UserInfo, { PortNode, HTTPS });
        if (await mayUpdate()) show();
        else root.$broadcast("showLogin");
      },
    },
  };
}
