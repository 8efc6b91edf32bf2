import type { Numeric } from "../../client/modules/cmd/channelRecords.ts";
import { CMD } from "../../client/modules/cmd/cmd.ts";
import { Decrypt, Encrypt, RandomHash } from "../crypto.ts";
import { profileKey } from "./profileKey.ts";
import { getSentinel } from "./tokenStore.ts";

/** The data of a login or a registration. The connection is created with it, and the login adds the last fields. */
export interface LoginContext {
  readonly sessionID: string;
  /** `CMD.Login`, `CMD.Register`, or `CMD.cs_login_by_token` if a stored token replaces the password. */
  authType: string;
  /** What the user has typed: a number, a nick, an e-mail address or "domain/name". */
  readonly login: string;
  readonly pass: string;
  readonly ServPass: string;
  Token: string;
  /** Whether the login is to be remembered. */
  readonly RM: boolean;
  readonly Style: unknown;
  readonly State: number;

  readonly host: string;
  readonly port: Numeric;
  readonly altHost: string;
  readonly altPort: Numeric;
  readonly Secured: boolean;

  readonly ClientType: string;
  readonly NodeUserAgent: string | undefined;
  readonly NodeReferral: string | undefined;

  readonly Gender: unknown;
  readonly Email: unknown;
  readonly Avatar: number;
  readonly SecretQuestionNumber: unknown;
  readonly SecretAnswer: unknown;

  /** Set by the login. */
  UIN?: Numeric;
  LoggedIn?: boolean;
}

const { WIN32_NEXT, LINUX, MACOS } = CMD.ClientType;
/** The client type that is sent to the server, by operating system. */
const clientTypes: Partial<Record<string, string>> = { win32: WIN32_NEXT, linux: LINUX, darwin: MACOS };

let sessionCount = 0;

/** Reads the record that the page sends to log in or to register. */
export function makeLoginContext(authType: string, record: Record<string, unknown>): LoginContext {
  const text = (value: unknown): string => (value === undefined || value === null ? "" : String(value));
  const RM = Boolean(record.RM) && record.RM !== "false";
  sessionCount++;
  return {
    sessionID: sessionCount + RandomHash(50),
    authType,
    login: text(record.UIN),
    ...readPasswords(text(record.Pass), text(record.ServPass), RM),
    Token: "",
    RM,
    Style: record.Style,
    State: CMD.userStates.online,

    host: text(record.Host),
    port: text(record.Port),
    altHost: text(record.AltHost),
    altPort: text(record.AltPort),
    Secured: record.Secured === true,

    ClientType: clientTypes[process.platform] ?? "",
    NodeUserAgent: record.UserAgent === undefined ? undefined : text(record.UserAgent),
    NodeReferral: record.Referral === undefined ? undefined : text(record.Referral),

    Gender: record.Gender,
    Email: record.Email,
    Avatar: 0,
    SecretQuestionNumber: record.SecretN || 0,
    SecretAnswer: record.SecretA || 1,
  };
}

/**
 * Decrypts remembered passwords, which the page stores encrypted. A password that can't be decrypted has been typed.
 */
function readPasswords(pass: string, ServPass: string, isRemembered: boolean): { pass: string; ServPass: string } {
  if (!isRemembered) return { pass, ServPass };
  const open = (password: string): string => {
    try {
      return password && Decrypt(profileKey(), password);
    } catch {
      return password;
    }
  };
  return { pass: open(pass), ServPass: open(ServPass) };
}

/**
 * Returns the passwords for the page's next login, encrypted if the login is to be remembered. With the sentinel of a
 * token, both are returned unchanged.
 */
export function passwordsForPage({ pass, ServPass, RM }: LoginContext): [pass: string, ServPass: string] {
  if (!RM || pass === getSentinel()) return [pass, ServPass];
  const protect = (password: string): string => password && Encrypt(profileKey(), password);
  return [protect(pass), protect(ServPass)];
}
