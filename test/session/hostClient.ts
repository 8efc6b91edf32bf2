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
import { Mailbox } from "./mailbox.ts";

/** The record that the page logs in with, as far as a test cares. */
export interface Login {
  UIN: string;
  Pass?: string;
  Port: number;
  [more: string]: unknown;
}

/** The host's side of the client with a fresh profile, and the test in the place of the page. */
export class HostClient {
  /** How often the client would have restarted. */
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

  /** Starts a login and gives what the page keeps of it. */
  login(record: Login): [sessionID: string, pass: string, ServPass: string] {
    let answer = "";
    const login = { Host: "127.0.0.1", Pass: record.UIN, ServPass: "", RM: false, Secured: false, ...record };
    UniversalParser(CMD.Login, JSON.stringify(login), (text) => {
      answer = text;
    });
    const [, ...kept] = answer.split("\r");
    return kept as [string, string, string];
  }

  /** Sends a command as the page does; gives the host's own answer, if there is one. */
  send(code: string, ...args: unknown[]): string | undefined {
    let answer: string | undefined;
    UniversalParser(code, ["session", ...args].join("\r"), (text) => {
      answer = text;
    });
    return answer;
  }

  /** Pings until the host answers itself, as it does without a connection. */
  async dropped(): Promise<string> {
    for (;;) {
      const answer = this.send(CMD.Ping);
      if (answer !== undefined) return answer;
      await new Promise((resolve) => setTimeout(resolve, 10));
    }
  }

  /** The next command of this code that reaches the page, be it here already or not. */
  next<Data = Record<string, unknown>>(code: ServerCommandCode): Promise<Data> {
    return this.mailbox.next(code);
  }

  /** Codes that reached the page and that nobody has asked for. */
  get unread(): string[] {
    return this.mailbox.unread;
  }
}
