import { createCipheriv, createDecipheriv, pbkdf2Sync, randomBytes } from "node:crypto";
import { RandomHash } from "../crypto.ts";
import { hostState } from "../hostState.ts";
import { info, warn } from "../quorlConsole.ts";
import { formatDate } from "../text.ts";

/** The operating system's storage for secrets, as Electron provides it. */
export interface SafeStorage {
  isEncryptionAvailable(): boolean;
  /** Linux only. */
  getSelectedStorageBackend?(): string;
  encryptString(text: string): Buffer;
  decryptString(data: Buffer): string;
}

/** "safe": encrypted by the operating system. "hwid": encrypted with a key derived from the installation's ID. */
export type Mode = "safe" | "hwid";

let safeStorage: SafeStorage | undefined;
let mode: Mode | undefined;

export function setSafeStorage(storage: SafeStorage | undefined): void {
  safeStorage = storage;
  mode = undefined;
}

export function getMode(): Mode {
  if (mode) return mode;
  const isAvailable = safeStorage?.isEncryptionAvailable() ?? false;
  const backend = process.platform === "linux" && isAvailable ? safeStorage?.getSelectedStorageBackend?.() : undefined;
  // Without a keyring, Electron "encrypts" on Linux with a publicly known key.
  mode = isAvailable && backend !== "basic_text" && backend !== "unknown" ? "safe" : "hwid";
  info(
    `(tokenStore) platform: ${process.platform}, isEncryptionAvailable: ${isAvailable}${backend ? `, backend: ${backend}` : ""}, mode: ${mode}`,
  );
  return mode;
}

/** Encrypts a token for the profile. Returns it with the mode that `decrypt` needs. */
export function encrypt(token: string): { enc: Mode; data: string } {
  const enc = getMode();
  return { enc, data: enc === "safe" ? safeStorage!.encryptString(token).toString("base64") : seal(token) };
}

export function decrypt(data: string, enc: string): string {
  const current = getMode();
  if (enc !== current) throw new Error(`(tokenStore) enc mode mismatch: stored '${enc}', current '${current}'`);
  return enc === "safe" ? safeStorage!.decryptString(Buffer.from(data, "base64")) : open(data);
}

const ENVELOPE_VERSION = "v1";
const PBKDF2_ROUNDS = 100_000;
const KEY_LEN = 32;
const SALT_LEN = 16;
const IV_LEN = 12;
const TAG_LEN = 16;

function seal(token: string): string {
  const salt = randomBytes(SALT_LEN);
  const nonce = randomBytes(IV_LEN);
  const cipher = createCipheriv("aes-256-gcm", instanceKey(salt), nonce, { authTagLength: TAG_LEN });
  const data = Buffer.concat([cipher.update(token, "utf8"), cipher.final()]);
  const fields = [salt, nonce, cipher.getAuthTag(), data].map((bytes) => bytes.toString("base64"));
  return [ENVELOPE_VERSION, ...fields].join("|");
}

function open(envelope: string): string {
  const [version, ...fields] = envelope.split("|");
  const [salt, nonce, tag, data] = fields.map((field) => Buffer.from(field, "base64"));
  const isValid =
    version === ENVELOPE_VERSION &&
    fields.length === 4 &&
    salt?.length === SALT_LEN &&
    nonce?.length === IV_LEN &&
    tag?.length === TAG_LEN;
  if (!isValid || !data) throw new Error("(tokenStore) bad envelope");
  const decipher = createDecipheriv("aes-256-gcm", instanceKey(salt), nonce, { authTagLength: TAG_LEN });
  decipher.setAuthTag(tag);
  return decipher.update(data, undefined, "utf8") + decipher.final("utf8");
}

function instanceKey(salt: Buffer): Buffer {
  if (!hostState.myHWND) throw new Error("(tokenStore) no hardware id for key derivation");
  return pbkdf2Sync(hostState.myHWND, salt, PBKDF2_ROUNDS, KEY_LEN, "sha256");
}

const PWD_SENTINEL = RandomHash(50);

/**
 * Returns the text that the page gets in place of a password while a token is stored. It is random for each run of the
 * client and never stored.
 */
export const getSentinel = (): string => PWD_SENTINEL;

/**
 * Parses a time of the server, "dd.mm.yyyy.hh.nn.ss" in UTC, optionally with milliseconds. Returns undefined if it is
 * invalid.
 */
export function parseServerDT(text: unknown): Date | undefined {
  if (typeof text !== "string") return undefined;
  const [day = 0, month = 0, year = 0, hour = 0, minute = 0, second = Number.NaN, ms] = text
    .split(".")
    .map((field) => Number.parseInt(field, 10));
  const time = new Date(Date.UTC(year, month - 1, day, hour, minute, second, ms || 0));
  // `Date` would turn 31 February into a day in March.
  const fields = [day, month, year, hour, minute, second].map((field) => String(field).padStart(2, "0"));
  return !Number.isNaN(time.getTime()) && wireTime(time) === fields.join(".") ? time : undefined;
}

/** Returns a time of the server plus a number of days, or an empty text if the time is invalid. */
export function expiresFrom(serverTime: unknown, days: number): string {
  const time = parseServerDT(serverTime);
  if (!time) return "";
  time.setUTCDate(time.getUTCDate() + days);
  return wireTime(time);
}

const wireTime = (time: Date): string => formatDate(time, "dd.mm.yyyy.hh.nn.ss", true);

const ISSUE_TIMEOUT = 30_000;
const MAX_ISSUE_FAILURES = 3;

/** A token that was requested from the server and hasn't arrived yet. */
export interface TokenOrder {
  readonly id: number;
  /** The connection of the request. An answer on another one doesn't count. */
  readonly connection: object;
  readonly servId: string;
  readonly uin: string;
  readonly expired: string;
}

// One pending request for the whole client: a reconnect creates a new connection, but must not request a second token.
let order: TokenOrder | undefined;
let timer: NodeJS.Timeout | undefined;
let orderCount = 0;
let failStreak = 0;

export function begin(connection: object, servId: string, uin: string, expired: string): TokenOrder {
  cancel();
  orderCount++;
  order = { id: orderCount, connection, servId, uin, expired };
  timer = setTimeout(() => {
    noteFailure(`order #${order?.id} timed out after ${ISSUE_TIMEOUT / 1000}s`);
    order = undefined;
  }, ISSUE_TIMEOUT).unref();
  return order;
}

/** Called when a token arrives. Returns the pending request, or undefined if there is none on this connection. */
export function accept(connection: object): TokenOrder | undefined {
  if (order?.connection !== connection) return undefined;
  const accepted = order;
  cancel();
  return accepted;
}

/** Discards the pending request. Its answer will be ignored. */
export function cancel(): void {
  clearTimeout(timer);
  order = undefined;
}

export function cancelIfOther(servId: string, uin: string): void {
  if (order?.servId !== servId || order.uin !== uin) cancel();
}

export function cancelForConnection(connection: object): void {
  if (order?.connection === connection) cancel();
}

export const isBusy = (): boolean => order !== undefined;

/**
 * Whether too many requests have failed. Retrying at every login would leave more and more unused tokens on the server.
 */
export const isGivenUp = (): boolean => failStreak >= MAX_ISSUE_FAILURES;

export function noteFailure(cause: string): void {
  failStreak++;
  warn(`(token) issue failed (${failStreak}/${MAX_ISSUE_FAILURES}): ${cause}`);
  if (failStreak === MAX_ISSUE_FAILURES) {
    warn("(token) too many failed issues, no more orders until client restart");
  }
}

export function noteSuccess(): void {
  failStreak = 0;
}
