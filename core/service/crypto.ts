import { createCipheriv, createDecipheriv, createHash, randomBytes, randomInt } from "node:crypto";

/** The fixed IV of values that earlier versions stored without one. */
const LegacyCipherIV = "Tq8vLz2pXw5nRb7m";

const alphabet = "JjKAEeaMpsTtQqRxBcDdFfGgHhI23ibC-kLmNnOoPV8yrSUuZ1WwXlY456790._vz_";

/** Returns a random text of letters, digits, "-", "." and "_". */
export const RandomHash = (length: number): string =>
  Array.from({ length }, () => alphabet[randomInt(alphabet.length)]).join("");

const digest = (keyText: string): Buffer => createHash("sha256").update(keyText).digest();
const textKey = (keyText: string): Buffer => Buffer.from(digest(keyText).toString("base64").slice(0, 32));

/** Encrypts a text for the profile as "IV:ciphertext", both in hex. An empty text also gives a non-empty result. */
export function Encrypt(keyText: string, data: string): string {
  const vector = randomBytes(16);
  const cipher = createCipheriv("aes-256-cbc", textKey(keyText), vector);
  return `${vector.toString("hex")}:${cipher.update(data, "utf8", "hex")}${cipher.final("hex")}`;
}

/** Decrypts a value of `Encrypt` or of an earlier version. Throws if it is damaged or the key is wrong. */
export function Decrypt(keyText: string, value: string): string {
  const [, vector, data] = /^(?:([0-9a-f]{32}):)?((?:[0-9a-f]{32})+)$/i.exec(value) ?? [];
  if (!data) throw new Error("This is not an encrypted value");
  const start = vector ? Buffer.from(vector, "hex") : Buffer.from(LegacyCipherIV);
  const decipher = createDecipheriv("aes-256-cbc", textKey(keyText), start);
  return decipher.update(data, "hex", "utf8") + decipher.final("utf8");
}

/** Encrypts the payload of the QR login code. The mobile client decrypts it with the same key and an IV of zeros. */
export function EncryptBase64(keyText: string, data: string): string {
  const cipher = createCipheriv("aes-256-cbc", digest(keyText), Buffer.alloc(16));
  return cipher.update(data, "utf8", "base64") + cipher.final("base64");
}

/** Fields whose values are hidden in the log. */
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

/** Returns a record as JSON text for the log, with its secrets hidden. Doesn't change the record. */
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
