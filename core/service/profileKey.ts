import { readFileSync, writeFileSync } from "node:fs";
import { RandomHash } from "./crypto.ts";
import { getProfilePath } from "./Profile.ts";
import { error, messageOf } from "./quorlConsole.ts";

const keyLength = 267;
let key: string | undefined;

/**
 * The key, in base64, that remembered passwords are protected with while the page holds them. Each profile makes one of
 * its own at the first login and keeps it: the page stores what was encrypted with it.
 */
export function getNT(): string {
  key ??= readKey() ?? makeKey();
  return key;
}

/** The text that `Encrypt` and `Decrypt` take. */
export const profileKey = (): string => Buffer.from(getNT(), "base64").toString();

const path = (): string => `${getProfilePath()}/session.key`;

function readKey(): string | undefined {
  try {
    const text = readFileSync(path(), "utf8");
    return Buffer.from(text, "base64").length === keyLength ? text : undefined;
  } catch {
    return undefined;
  }
}

function makeKey(): string {
  const text = Buffer.from(RandomHash(keyLength)).toString("base64");
  try {
    writeFileSync(path(), text, { mode: 0o600 });
  } catch (failure) {
    error(`Remembered passwords will be asked for again after a restart: ${messageOf(failure)}`);
  }
  return text;
}
