import { clientSettingsDefaults } from "../../source/service/clientSettings.ts";
import { ovConst } from "../../source/service/ovConst.ts";
import type { HostAnswer } from "../cmd/channels.ts";
import type { CMD } from "../cmd/cmd.ts";
import { ovService } from "../ovtools/ovService/ovServices.ts";

type SettingsRecord = HostAnswer<typeof CMD.ce_get_client_settings>;

/** Loads the stored settings over the defaults. Settings that the page doesn't know are kept. */
export function loadHostSettings(record: SettingsRecord): void {
  const parsed = ovService.StringToObj(record.client_settings);
  // Embedded posts of social networks stay blocked until the user allows them.
  mergeSettings({ ...ovConst.ClientSettings, EmbedSocialSnippets: 0 });
  if (ovService.isObject(parsed)) mergeSettings(parsed);

  ovConst.ClientSettingsData = record;
  ovConst.ClientDbVer = record.verdb;
  ovConst.settingsCRC32 = record.settings_crc32;
}

/** Updates the given settings. All others stay as they are. */
export function mergeSettings(changes: Readonly<Record<string, unknown>>): void {
  const settings: Record<string, unknown> = ovConst.ClientSettings;
  for (const [key, value] of Object.entries(changes)) {
    if (isSetting(key, value)) settings[key] = parseValue(key, value);
  }
}

/** Only numbers and texts are valid. Null is accepted only for settings without a default. */
function isSetting(key: string, value: unknown): boolean {
  return value === null ? !(key in clientSettingsDefaults) : typeof value !== "object" && value !== undefined;
}

/** Converts values that begin with an integer to a number, except for settings whose default is a text. */
function parseValue(key: string, value: unknown): unknown {
  const preset = (clientSettingsDefaults as Record<string, number | string>)[key];
  if (typeof preset === "string" && !/^\d+$/.test(preset)) return String(value);
  const number = Number.parseInt(String(value), 10);
  return Number.isNaN(number) ? value : number;
}
