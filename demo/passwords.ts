import { randomBytes, scryptSync, timingSafeEqual } from "node:crypto";

/** A password as the database keeps it: never readable. The empty password stays empty and fits everything. */
export function protect(password: string): string {
  if (!password) return "";
  const salt = randomBytes(16).toString("hex");
  return `${salt}:${derive(password, salt).toString("hex")}`;
}

export function passwordFits(kept: string, given: string): boolean {
  if (!kept) return true;
  const [salt = "", hash = ""] = kept.split(":");
  return timingSafeEqual(derive(given, salt), Buffer.from(hash, "hex"));
}

const derive = (password: string, salt: string) => scryptSync(password, salt, 32, { N: 4096 });
