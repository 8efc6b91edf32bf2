import { OVServer } from "./records.ts";

/** Splits a message of the page into its command and the data after the first CR. */
export function Get_CMD(message: string): { CMD: string; DATA: string } {
  const end = message.indexOf("\r");
  if (end < 0) return { CMD: message, DATA: "" };
  const data = message.slice(end + 1);
  return { CMD: message.slice(0, end), DATA: data.endsWith("\r\n") ? data.slice(0, -2) : data };
}

/** Replaces each `term` with the next item, as in the numbered texts. Terms without an item stay. */
export function myReplace(source: string, items: unknown, term = "%s"): string {
  if (items === undefined || items === null) return source;
  const rest = Array.isArray(items) ? [...items] : [items];
  const pieces = source.split(term);
  return pieces.reduce((text, piece) => text + (rest.length ? String(rest.shift()) : term) + piece);
}

/** Returns a record as it is, or parses it from JSON text. Returns undefined if there is no record. */
export function StringToObj(value: unknown): Record<string, unknown> | undefined {
  if (isObject(value)) return value;
  try {
    const parsed: unknown = JSON.parse(String(value));
    return isObject(parsed) ? parsed : undefined;
  } catch {
    return undefined;
  }
}

/** Whether a value is a plain record, not an array, null, bytes or a date. */
export const isObject = (value: unknown): value is Record<string, unknown> =>
  Object.prototype.toString.call(value) === "[object Object]";

/** Returns the text after the last "/" or "\". */
export const ExtractFileName = (path: string): string => path.slice(lastSeparator(path) + 1);

/** Returns the text before the last "/" or "\", or the whole text if there is none. */
export function ExtractPath(path: string): string {
  const at = lastSeparator(path);
  return at < 0 ? path : path.slice(0, at);
}

const lastSeparator = (path: string): number => Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\"));

const runs = String.raw`[\w-]+(?:\.[\w-]+)*`;
const quoted = String.raw`"[\w\s-]+"`;
const byte = "(?:25[0-5]|2[0-4][0-9]|1[0-9]{2}|[0-9]{1,2})";
const address = new RegExp(
  String.raw`^(?:${quoted}(?:${runs})?|${runs})@(?:[\w-]+\.)*\w[\w-]{0,66}\.[a-z]{2,6}(?:\.[a-z]{2})?$`,
  "i",
);
const numericHost = new RegExp(String.raw`@\[?${byte}(?:\.${byte}){3}\]?$`);

/** Distinguishes an e-mail address as a login from a nick or a number. */
export const isValidEmailAddress = (text: string): boolean => address.test(text) || numericHost.test(text);

/**
 * Formats a date, or a time from the server ("dd.mm.yyyy.hh.nn.ss", optionally with milliseconds), by a mask such as
 * "yyyy-mm-dd hh:nn:ss.zzz". Each token is replaced once. `utc` affects dates only: a time from the server is never
 * converted between time zones.
 */
export function formatDate(value: Date | string, mask: string, utc = false): string {
  if (value === "") return "";
  const [day, month, year, hour, minute, second, ms] =
    typeof value === "string" ? wireFields(value) : dateFields(value, utc);
  const two = (field: number): string => String(field).padStart(2, "0");
  const tokens = [
    ["yyyy", `${year}`],
    ["yy", `${year}`.slice(2)],
    ["mm", two(month)],
    ["m", `${month}`],
    ["dd", two(day)],
    ["d", `${day}`],
    ["hh", two(hour)],
    ["h", `${hour}`],
    ["nn", two(minute)],
    ["n", `${minute}`],
    ["ss", two(second)],
    ["s", `${second}`],
    ["zzz", String(ms).padStart(3, "0")],
  ] as const;
  return tokens.reduce((text, [token, field]) => text.replace(token, field), mask);
}

type Fields = [day: number, month: number, year: number, hour: number, minute: number, second: number, ms: number];

function wireFields(time: string): Fields {
  const parts = time.split(".");
  const field = (index: number): number => Number.parseInt(parts[index] ?? "", 10);
  return [field(0), field(1), field(2), field(3), field(4), field(5), parts.length > 6 ? field(6) : 0];
}

function dateFields(date: Date, utc: boolean): Fields {
  // Shifts the date by the time zone's offset, so that its UTC fields contain the local time.
  const shown = utc ? date : new Date(date.getTime() - date.getTimezoneOffset() * 60_000);
  return [
    shown.getUTCDate(),
    shown.getUTCMonth() + 1,
    shown.getUTCFullYear(),
    shown.getUTCHours(),
    shown.getUTCMinutes(),
    shown.getUTCSeconds(),
    shown.getUTCMilliseconds(),
  ];
}

/** Formats a number of bytes, such as "1.5 KB". */
export function format_size(bytes: number): string {
  const units = ["B", "KB", "MB", "GB", "TB", "PB", "EB"];
  let value = bytes;
  let unit = 0;
  while (value > 1024) {
    value /= 1024;
    unit++;
  }
  return `${Math.round(value * 100) / 100} ${units[unit]}`;
}

/** Converts a version to a number that can be compared: 1.2.3 gives 1002000, or 1002003 with the patch. */
export function versionToInt(version: unknown, withPatch = false): number {
  if (typeof version !== "string" && typeof version !== "number") return 0;
  const [major = 0, minor = 0, patch = 0] = String(version)
    .split(".")
    .map((part) => Number.parseInt(part, 10) || 0);
  return major * 1_000_000 + minor * 1000 + (withPatch ? patch : 0);
}

/**
 * Returns the URL of the current server's web service. The scheme's default port is left out, unless `link` contains
 * it: then the link can be compared with the URL.
 */
export function ovServerURL(link = ""): string {
  const usualPort = OVServer.HTTPS ? "443" : "80";
  const port = String(OVServer.PortNode || usualPort);
  const host = OVServer.ipNode?.includes(":") ? `[${OVServer.ipNode}]` : OVServer.ipNode;
  const base = `${OVServer.HTTPS ? "https" : "http"}://${host}`;
  return port === usualPort && link.indexOf(`:${port}/`) < 1 ? base : `${base}:${port}`;
}

/** Returns the path of this system's update on the server's web service. */
export function getUpdateFilePath(platform: string = process.platform, arch: string = process.arch): string {
  if (platform === "darwin") return "/updates/updatemac.zip";
  if (platform === "linux") return `/updates/updatelinux${arch === "ia32" ? "32" : ""}.zip`;
  return platform === "win32" ? "/updates/updatewin32next.zip" : "";
}
