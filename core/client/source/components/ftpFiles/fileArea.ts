import type { FtpEntry } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askHost, type HostRefusal, tellHost } from "../../../modules/ovtools/other/askHost.ts";
import { askServer } from "../../../modules/ovtools/other/askServer.ts";
import type { CommandArgument } from "../../../modules/ovtools/other/commands.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { text } from "../../ui/texts.ts";

export type Section = "public" | "private";

const tokenTimeoutMs = 10_000;

/**
 * One folder of the server's file area at a time. Each login to the area needs a new one-time token from the server.
 */
export class FileArea {
  section: Section | undefined;
  /** Path of the shown folder within the section. */
  path = "/";
  entries: readonly FtpEntry[] = [];
  isBusy = false;
  /** Error text, shown instead of the files. */
  problem = "";
  readonly #root: RootScope;
  readonly #changed: () => void;
  #isLoggedIn = false;
  /** Number of the latest request. Answers to earlier ones are ignored. */
  #latestRequest = 0;

  constructor(root: RootScope, changed: () => void) {
    this.#root = root;
    this.#changed = changed;
  }

  /** Shows the top folder of a section, or the choice of sections if none is given. */
  enter(section: Section | undefined): void {
    if (section !== this.section) {
      this.leave();
      this.entries = [];
    }
    this.section = section;
    this.open("/");
  }

  open(path: string): void {
    this.path = path;
    void this.refresh();
  }

  /** Fetches the content of the shown folder. */
  async refresh(): Promise<void> {
    const request = ++this.#latestRequest;
    const { path, section } = this;
    this.problem = "";
    this.isBusy = section !== undefined;
    this.#changed();
    if (!section) return;
    let entries: readonly FtpEntry[] = [];
    let problem = "";
    try {
      entries = (await this.ask(() => askHost(CMD.ce_ftp_list, path))).toSorted(compareEntries);
    } catch (failure) {
      const { message, params: [reason] = [] } = failure as Partial<HostRefusal>;
      problem = reason ? `${text("area.failed")}: ${reason}` : (message ?? "");
    }
    if (request !== this.#latestRequest) return;
    Object.assign(this, { entries, problem, isBusy: false });
    this.#changed();
  }

  /** Runs a host request within the shown section, and logs in first if necessary. */
  async ask<Answer>(question: () => Promise<Answer>): Promise<Answer> {
    const { section = "public" } = this;
    if (this.#isLoggedIn) {
      try {
        return await question();
      } catch (failure) {
        // The server closes idle connections: log in again.
        if ((failure as { code?: number }).code !== CMD.errHost.eFtpNotConnected) throw failure;
      }
    }
    const { Where, Token } = await this.#token(section);
    await askHost(CMD.ce_ftp_login, Where, Token);
    this.#isLoggedIn = true;
    return question();
  }

  /** Logs out. The next request logs in again. */
  leave(): void {
    this.#latestRequest++;
    this.isBusy = false;
    if (this.#isLoggedIn) tellHost(CMD.ce_ftp_quit);
    this.#isLoggedIn = false;
  }

  /**
   * Opens a section in the system's file manager. That happens when the token arrives, as no request here waits for it.
   */
  showOutside(section: Section): void {
    const [code, ...args] = tokenRequest(section);
    this.#root.SendCMDToServer([code, ovConst.SessionID, ...args]);
  }

  async #token(section: Section): Promise<{ Where: string; Token: string }> {
    const marks = { tokenWhere: tokenName(section), tokenType: ovConst.tokenTypes.ONETIME };
    const token = await askServer(this.#root, tokenRequest(section), { ...marks, timeoutMs: tokenTimeoutMs });
    if (!token) throw new Error(text("area.noAnswer"));
    return token;
  }
}

const tokenName = (section: Section): string =>
  `ftp_${section === "public" ? "public" : "personal"}_token_${ovConst.UserInfo.UIN}`;

function tokenRequest(section: Section): [typeof CMD.cs_create_token, ...CommandArgument[]] {
  const expired = ovService.tokenExpireUTC(ovConst.serviceTokenLifeDays);
  return [CMD.cs_create_token, tokenName(section), "", ovConst.tokenTypes.ONETIME, expired, false];
}

export const isFolder = ({ type }: FtpEntry): boolean => Number(type) !== 0;

const compareEntries = (a: FtpEntry, b: FtpEntry): number =>
  Number(isFolder(b)) - Number(isFolder(a)) || a.name.localeCompare(b.name);
