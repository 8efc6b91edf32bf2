import { readFileSync } from "node:fs";
import { messageOf, warn } from "./quorlConsole.ts";
import { OVPathes, OVServer } from "./records.ts";
import { myReplace } from "./text.ts";

/** What one of the server's errors says, for the log; empty for a number without a text. */
export function errorText(number: unknown, params: unknown): string {
  OVServer.ErrorText ??= readTexts();
  return myReplace(OVServer.ErrorText[String(number)] ?? "", params);
}

function readTexts(): Record<string, string> {
  const path = `${OVPathes.Service}textsource/errors/client/${OVServer.Lang}.errors.json`;
  try {
    return JSON.parse(readFileSync(path, "utf8"));
  } catch (failure) {
    warn(`Errors of the server are logged without their texts: ${messageOf(failure)}`);
    return {};
  }
}
