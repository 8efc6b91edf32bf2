import { html } from "lit";
import type { UpdateEnd } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { DownloadUploadManager } from "../../../modules/ovtools/files/downloadUploadManager.ts";
import { askHost, tellHost } from "../../../modules/ovtools/other/askHost.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { showHiddenWindow } from "../../service/ovCmdParser/failures.ts";
import { ovConst } from "../../service/ovConst.ts";
import { session } from "../../service/session.ts";
import { isSessionOver } from "../../service/userAttention.ts";
import type { WindowView } from "../../service/views.ts";
import { runAsResult } from "../../ui/keyboardFocus.ts";
import { shorten } from "../../ui/markup.ts";
import { askConfirmation } from "../../ui/overlays.ts";
import { PageWindow } from "../../ui/pageWindow.ts";
import { text } from "../../ui/texts.ts";
import { isUserActive } from "../../ui/userActivity.ts";
import { serverChoices } from "../serverManager/serverChoices.ts";

declare module "../../service/views.ts" {
  interface ViewParameters {
    /** Set if the user has asked for the update. Otherwise, the server requires it for a login. */
    Update: "wanted";
  }
}

declare module "../../../modules/ovtools/other/ovComponents.ts" {
  interface PageEvents {
    /** Called when the server has announced an update that doesn't exist. */
    updateWithdrawn(): void;
  }
}

const { WrongServerVersion } = CMD.Errors;

/** Storage key for the ID of the server from which the user has accepted an update. Earlier versions stored `true`. */
const acceptsUpdates = "acceptsUpdates";
const maxNameLength = 60;

/** Downloads the new client and restarts. The host installs it at that start. */
export function createWindow(root: RootScope): WindowView<"Update"> {
  const manager = new DownloadUploadManager(root, { name: "Update" });
  manager.listen(root);
  let box: PageWindow | undefined;
  let isMissing = false;
  let question: AbortController | undefined;

  /**
   * Downloads nothing before the user has accepted updates from this server. A later offer replaces the open question.
   */
  async function start(serverId: string | number | undefined, wanted?: "wanted"): Promise<void> {
    if (box) return;
    question?.abort();
    const mine = new AbortController();
    question = mine;
    root.$on("StopPingTimer", () => mine.abort(), { signal: mine.signal });
    const isAccepted = await accepts(serverId || "unnamed", wanted, mine.signal);
    if (question !== mine) return;
    mine.abort();
    if (isAccepted) download();
    else if (!wanted) root.$broadcast("showLogin");
  }

  function download(): void {
    isMissing = false;
    box = new PageWindow({ id: "UpdateWindow", width: 350, leave: () => {} });
    runAsResult(() => box?.draw({ body: html`<p>${text("update.downloading")}</p>${manager.strip.element}` }));
    manager.downloadUrl("", { downloadUpdate: true });
  }

  function finish({ ok, problem }: UpdateEnd): void {
    if (!box) return;
    box.close();
    box = undefined;
    manager.strip.clear();
    // A login may have required the update since the user has started it.
    const isRequired = session.phase === "out";
    if (!ok && isRequired) showHiddenWindow();
    const proceed = () => {
      if (isRequired) root.$broadcast("showLogin");
    };
    if (ok) {
      restart();
    } else if (isMissing) {
      if (!isRequired) root.$broadcast("updateWithdrawn");
      // Servers only tell the host their version.
      const versions = [root.clientSysInfo?.Ver ?? "?", "?"];
      root.$broadcast("ErrorMsg", [WrongServerVersion, ovService.Error(WrongServerVersion), versions, proceed]);
    } else if (problem && isRequired) {
      // After a session the login form reloads the page, which would remove a toast.
      root.$broadcast("ErrorMsg", ["client", problem, [], proceed]);
    } else {
      if (problem) root.$broadcast("shortErrorMsg", [problem]);
      proceed();
    }
  }

  /**
   * Asks before the first update from each server: an update is a program, and any computer in the network can answer
   * the search for servers and accept a login. Also asks before each update that the user starts, since it ends the
   * session, and before each that would interrupt them.
   */
  async function accepts(
    serverId: string | number,
    wanted: "wanted" | undefined,
    signal: AbortSignal,
  ): Promise<boolean> {
    const server = ovConst.ServerInfo.ID ?? "";
    const accepted = server && (await askHost(CMD.ce_storage_get, server, null, acceptsUpdates).catch(() => null));
    if (signal.aborted) return false;
    const isKnown = accepted === true || accepted === serverId;
    // The restart would interrupt a user who is still writing.
    const isAsked = !isKnown || wanted !== undefined || (isSessionOver() && isUserActive());
    if (isAsked) showHiddenWindow();
    const isAccepted =
      !isAsked ||
      (await askConfirmation({
        ...(isKnown ? { message: text("update.ask") } : { title: text("update.ask"), message: firstWarning() }),
        confirm: text("update.install"),
        cancel: text("cancel"),
        insist: isSessionOver(),
        signal,
      }));
    if (isAccepted && accepted !== serverId) {
      // The profile only stores values of saved servers.
      root.$broadcast("addServerOnSuccessConnect", [server]);
      tellHost(CMD.ce_storage_save, server, null, acceptsUpdates, serverId);
    }
    return isAccepted;
  }

  /**
   * Returns the warning before the first update. The server chooses its own name, so the name has a line of its own
   * below the address.
   */
  function firstWarning(): string {
    const { servers, chosen } = serverChoices(root);
    const { address = "", name = "" } = servers.find(({ id }) => id === chosen) ?? {};
    const shownName = shorten(name.replace(/["«»“”„]/g, ""), maxNameLength);
    const lines = [text("update.first"), "", text("update.address", address)];
    if (shownName) lines.push(text("update.name", shownName));
    return lines.join("\n");
  }

  /** Restarts the client. If the login is remembered, the new client logs in automatically. */
  function restart(): void {
    const { login, rm } = ovConst.LoginInfo;
    if (rm && login) {
      root.UNIT.ctrlServersManager.saveLogin();
      root.$broadcast("addServerOnSuccessConnect", [ovConst.ServerInfo.ID ?? ""]);
    }
    tellHost(CMD.ce_restart_client);
  }

  root.$on("updateDownloaded", (_event, [end]) => finish(end));
  root.$on("on_file_download_file_not_found", (_event, [url]) => {
    isMissing ||= url.includes("/updates/");
  });
  return {
    show: (wanted) => void start(ovConst.UserInfo.ServID, wanted),
    events: {
      DownloadClientUpdate({ ID, PortNode, HTTPS }) {
        Object.assign(ovConst.UserInfo, { PortNode, HTTPS });
        void start(ID);
      },
    },
  };
}
