import { readFileSync, writeFileSync } from "node:fs";
import { RandomHash } from "../crypto.ts";
import { getProfilePath } from "../Profile.ts";
import { error, messageOf } from "../quorlConsole.ts";

const keyLength = 267;
let key: string | undefined;

/**
 * Returns the key that encrypts the remembered passwords that the page stores. Each profile creates its own key at the
 * first login and keeps it, because the stored passwords can't be decrypted with another one.
 */
export function profileKey(): string {
  key ??= readKey() ?? makeKey();
  return key;
}

const path = (): string => `${getProfilePath()}/session.key`;

function readKey(): string | undefined {
  try {
    const stored = Buffer.from(readFileSync(path(), "utf8"), "base64").toString();
    return stored.length === keyLength ? stored : undefined;
  } catch {
    return undefined;
  }
}

function makeKey(): string {
  const created = RandomHash(keyLength);
  try {
    writeFileSync(path(), Buffer.from(created).toString("base64"), { mode: 0o600 });
  } catch (failure) {
    error(`Remembered passwords will be asked for again after a restart: ${messageOf(failure)}`);
  }
  return created;
}
