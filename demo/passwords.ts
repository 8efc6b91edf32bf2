import { randomBytes, scryptSync, timingSafeEqual } from "node:crypto";

/** Returns the salted hash of a password for the database. An empty password stays empty, and accepts any input. */
export function protect(password: string): string {
  if (!password) return "";
  const salt = randomBytes(16).toString("hex");
  return `${salt}:${derive(password, salt).toString("hex")}`;
}

export function passwordFits(stored: string, given: string): boolean {
  if (!stored) return true;
  const [salt = "", hash = ""] = stored.split(":");
  return timingSafeEqual(derive(given, salt), Buffer.from(hash, "hex"));
}

const derive = (password: string, salt: string) => scryptSync(password, salt, 32, { N: 4096 });
