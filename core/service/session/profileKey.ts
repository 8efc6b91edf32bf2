import { readFileSync, writeFileSync } from "node:fs";
import { RandomHash } from "../crypto.ts";
import { getProfilePath } from "../Profile.ts";
import { error, messageOf } from "../quorlConsole.ts";

const keyLength = 267;
let key: string | undefined;

/**
 * The key that remembered passwords are protected with while the page holds them: the text that `Encrypt` and `Decrypt`
 * take. Each profile makes one of its own at the first login and keeps it: the page stores what was encrypted with it.
 */
export function profileKey(): string {
  key ??= readKey() ?? makeKey();
  return key;
}

const path = (): string => `${getProfilePath()}/session.key`;

function readKey(): string | undefined {
  try {
    const kept = Buffer.from(readFileSync(path(), "utf8"), "base64").toString();
    return kept.length === keyLength ? kept : undefined;
  } catch {
    return undefined;
  }
}

function makeKey(): string {
  const made = RandomHash(keyLength);
  try {
    writeFileSync(path(), Buffer.from(made).toString("base64"), { mode: 0o600 });
  } catch (failure) {
    error(`Remembered passwords will be asked for again after a restart: ${messageOf(failure)}`);
  }
  return made;
}
