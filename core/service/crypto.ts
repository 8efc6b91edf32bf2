import { createCipheriv, createDecipheriv, createHash, randomBytes, randomInt } from "node:crypto";

/** The fixed start vector of values that earlier versions stored without one of their own. */
const LegacyCipherIV = "Tq8vLz2pXw5nRb7m";

const alphabet = "JjKAEeaMpsTtQqRxBcDdFfGgHhI23ibC-kLmNnOoPV8yrSUuZ1WwXlY456790._vz_";

/** A random text of this many letters, digits, "-", "." and "_". */
export const RandomHash = (length: number): string =>
  Array.from({ length }, () => alphabet[randomInt(alphabet.length)]).join("");

const digest = (keyText: string): Buffer => createHash("sha256").update(keyText).digest();
const textKey = (keyText: string): Buffer => Buffer.from(digest(keyText).toString("base64").slice(0, 32));

/** Encrypts a text for the profile: "start vector:cipher text", both in hex. An empty text gives a full value too. */
export function Encrypt(keyText: string, data: string): string {
  const vector = randomBytes(16);
  const cipher = createCipheriv("aes-256-cbc", textKey(keyText), vector);
  return `${vector.toString("hex")}:${cipher.update(data, "utf8", "hex")}${cipher.final("hex")}`;
}

/** Reads a value of `Encrypt`, or one of earlier versions. Throws when it is damaged or was made with another key. */
export function Decrypt(keyText: string, value: string): string {
  const [, vector, data] = /^(?:([0-9a-f]{32}):)?((?:[0-9a-f]{32})+)$/i.exec(value) ?? [];
  if (!data) throw new Error("This is not an encrypted value");
  const start = vector ? Buffer.from(vector, "hex") : Buffer.from(LegacyCipherIV);
  const decipher = createDecipheriv("aes-256-cbc", textKey(keyText), start);
  return decipher.update(data, "hex", "utf8") + decipher.final("utf8");
}

/** Encrypts the payload of the login code: the phone reads it with the same key, from a start vector of zeros. */
export function EncryptBase64(keyText: string, data: string): string {
  const cipher = createCipheriv("aes-256-cbc", digest(keyText), Buffer.alloc(16));
  return cipher.update(data, "utf8", "base64") + cipher.final("base64");
}

/** Members that never appear in a log. */
const SECRET_KEYS = [
  "Token",
  "pass",
  "Pass",
  "Password",
  "UserPassword",
  "OldPass",
  "NewPass",
  "ServPass",
  "pwd",
  "srvpwd",
  "SecretAnswer",
] as const;

/** The JSON text of a record for the log, with its secrets hidden. The record itself stays as it is. */
export function redactSecrets(source: unknown): string {
  let value = source;
  if (typeof source === "string") {
    try {
      value = JSON.parse(source);
    } catch {
      return source;
    }
  }
  if (typeof value !== "object" || value === null) return String(source);
  if (Array.isArray(value)) return JSON.stringify(value);
  const copy: Record<string, unknown> = { ...value };
  for (const key of SECRET_KEYS) if ((copy[key] ?? "") !== "") copy[key] = "<hidden>";
  return JSON.stringify(copy);
}
