import type { FtpEntry } from "../../../modules/cmd/channelRecords.ts";
import { CMD } from "../../../modules/cmd/cmd.ts";
import { askHost, type HostRefusal, tellHost } from "../../../modules/ovtools/other/askHost.ts";
import { askServer } from "../../../modules/ovtools/other/askServer.ts";
import type { CommandArgument } from "../../../modules/ovtools/other/commands.ts";
import type { RootScope } from "../../../modules/ovtools/other/ovComponents.ts";
import { ovService } from "../../../modules/ovtools/ovService/ovServices.ts";
import { ovConst } from "../../service/ovConst.ts";
import { text } from "../../ui/texts.ts";

export type Place = "public" | "private";

const answerTime = 10_000;

/** One folder of the server's file area at a time. Every visit takes a new token of the server. */
export class FileArea {
  place: Place | undefined;
  /** The folder on view, from the top of the place. */
  path = "/";
  entries: readonly FtpEntry[] = [];
  isBusy = false;
  /** Why there is nothing to see. */
  problem = "";
  readonly #root: RootScope;
  readonly #changed: () => void;
  #isInside = false;
  /** The last thing that the user wanted: the answer to an earlier one is no news. */
  #wish = 0;

  constructor(root: RootScope, changed: () => void) {
    this.#root = root;
    this.#changed = changed;
  }

  /** Shows the top of a place, or the choice of places. */
  enter(place: Place | undefined): void {
    if (place !== this.place) {
      this.leave();
      this.entries = [];
    }
    this.place = place;
    this.open("/");
  }

  open(path: string): void {
    this.path = path;
    void this.refresh();
  }

  /** Shows what is in the folder now. */
  async refresh(): Promise<void> {
    const wish = ++this.#wish;
    const { path, place } = this;
    this.problem = "";
    this.isBusy = place !== undefined;
    this.#changed();
    if (!place) return;
    let entries: readonly FtpEntry[] = [];
    let problem = "";
    try {
      entries = (await this.ask(() => askHost(CMD.ce_ftp_list, path))).toSorted(inOrder);
    } catch (failure) {
      const { message, params: [reason] = [] } = failure as Partial<HostRefusal>;
      problem = reason ? `${text("area.failed")}: ${reason}` : (message ?? "");
    }
    if (wish !== this.#wish) return;
    Object.assign(this, { entries, problem, isBusy: false });
    this.#changed();
  }

  /** Asks for something in the place on view. */
  async ask<Answer>(question: () => Promise<Answer>): Promise<Answer> {
    const { place = "public" } = this;
    if (this.#isInside) {
      try {
        return await question();
      } catch (failure) {
        // Servers drop visitors who say nothing for long.
        if ((failure as { code?: number }).code !== CMD.errHost.eFtpNotConnected) throw failure;
      }
    }
    const { Where, Token } = await this.#token(place);
    await askHost(CMD.ce_ftp_login, Where, Token);
    this.#isInside = true;
    return question();
  }

  /** The next look begins with a new visit. */
  leave(): void {
    this.#wish++;
    this.isBusy = false;
    if (this.#isInside) tellHost(CMD.ce_ftp_quit);
    this.#isInside = false;
  }

  /** Opens a place in the system's file manager, which gets the token that nobody here waits for. */
  showOutside(place: Place): void {
    const [code, ...args] = tokenRequest(place);
    this.#root.SendCMDToServer([code, ovConst.SessionID, ...args]);
  }

  async #token(place: Place): Promise<{ Where: string; Token: string }> {
    const marks = { tokenWhere: placeName(place), tokenType: ovConst.tokenTypes.ONETIME };
    const token = await askServer(this.#root, tokenRequest(place), { ...marks, patience: answerTime });
    if (!token) throw new Error(text("area.noAnswer"));
    return token;
  }
}

const placeName = (place: Place): string =>
  `ftp_${place === "public" ? "public" : "personal"}_token_${ovConst.UserInfo.UIN}`;

function tokenRequest(place: Place): [typeof CMD.cs_create_token, ...CommandArgument[]] {
  const expired = ovService.tokenExpireUTC(ovConst.serviceTokenLifeDays);
  return [CMD.cs_create_token, placeName(place), "", ovConst.tokenTypes.ONETIME, expired, false];
}

export const isFolder = ({ type }: FtpEntry): boolean => Number(type) !== 0;

const inOrder = (a: FtpEntry, b: FtpEntry): number =>
  Number(isFolder(b)) - Number(isFolder(a)) || a.name.localeCompare(b.name);
