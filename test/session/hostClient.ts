import type { TestContext } from "node:test";
import { CMD, type ServerCommandCode } from "../../core/client/modules/cmd/cmd.ts";
import { hostState } from "../../core/service/hostState.ts";
import { getProfilePath } from "../../core/service/Profile.ts";
import { logLevel, SetLogLevel } from "../../core/service/quorlConsole.ts";
import { InitOVPathes } from "../../core/service/records.ts";
import { directSendWindowClient, KILL_ALL_CONNECTION } from "../../core/service/session/ovconnect.ts";
import { setRestartApp } from "../../core/service/session/tokenChain.ts";
import { UniversalParser } from "../../core/service/session/web_client_connect.ts";
import { freshProfile } from "../host/freshProfile.ts";
import { until } from "../until.ts";
import { Mailbox } from "./mailbox.ts";

/** The login record of the page. Fields that a test omits get defaults. */
export interface Login {
  UIN: string;
  Pass?: string;
  Port: number;
  [more: string]: unknown;
}

/** The host's side of the client with a new profile. The test takes the place of the page. */
export class HostClient {
  /** How many times the client would have restarted. */
  restarts = 0;
  readonly profile = freshProfile();
  readonly folder = getProfilePath();
  private readonly mailbox = new Mailbox();

  constructor(t: TestContext) {
    SetLogLevel(logLevel.ERROR);
    InitOVPathes(this.folder);
    hostState.myHWND = "machine.instance";
    this.profile.start();
    setRestartApp(() => this.restarts++);
    directSendWindowClient((record) => this.mailbox.put(...Object.entries(record)[0]!));
    t.after(() => {
      KILL_ALL_CONNECTION(true);
      this.profile.remove();
    });
  }

  /** Starts a login and returns what the page stores of it. */
  login(record: Login): [sessionID: string, pass: string, ServPass: string] {
    let answer = "";
    const login = { Host: "127.0.0.1", Pass: record.UIN, ServPass: "", RM: false, Secured: false, ...record };
    UniversalParser(CMD.Login, JSON.stringify(login), (text) => {
      answer = text;
    });
    const [, ...stored] = answer.split("\r");
    return stored as [string, string, string];
  }

  /** Sends a command like the page does. Returns the host's own answer, if there is one. */
  send(code: string, ...args: unknown[]): string | undefined {
    let answer: string | undefined;
    UniversalParser(code, ["session", ...args].join("\r"), (text) => {
      answer = text;
    });
    return answer;
  }

  /** Pings until there is no connection: then the host answers itself. */
  dropped(): Promise<string> {
    return until("the end of the connection", () => this.send(CMD.Ping));
  }

  /** Resolves with the next command of this code for the page, even if it has already arrived. */
  next<Data = Record<string, unknown>>(code: ServerCommandCode): Promise<Data> {
    return this.mailbox.next(code);
  }

  /** The codes of commands that have reached the page and weren't read with `next`. */
  get unread(): string[] {
    return this.mailbox.unread;
  }
}
