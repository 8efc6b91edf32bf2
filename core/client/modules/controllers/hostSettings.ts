import { clientSettingsDefaults } from "../../source/service/clientSettings.ts";
import { ovConst } from "../../source/service/ovConst.ts";
import type { HostAnswer } from "../cmd/channels.ts";
import type { CMD } from "../cmd/cmd.ts";
import { ovService } from "../ovtools/ovService/ovServices.ts";

type SettingsRecord = HostAnswer<typeof CMD.ce_get_client_settings>;

/** Takes over what the host keeps. Defaults stay for what it lacks, and keys that the page doesn't know are kept. */
export function loadHostSettings(record: SettingsRecord): void {
  const parsed = ovService.StringToObj(record.client_settings);
  // Posts of outside services stay out until the user lets them in.
  mergeSettings({ ...ovConst.ClientSettings, EmbedSocialSnippets: 0 });
  if (ovService.isObject(parsed)) mergeSettings(parsed);

  ovConst.ClientSettingsData = record;
  ovConst.ClientDbVer = record.verdb;
  ovConst.settingsCRC32 = record.settings_crc32;
}

/** Takes over these settings; the others stay. */
export function mergeSettings(changes: Readonly<Record<string, unknown>>): void {
  const settings: Record<string, unknown> = ovConst.ClientSettings;
  for (const [key, value] of Object.entries(changes)) {
    if (isSetting(key, value)) settings[key] = withNumber(key, value);
  }
}

/** A setting is a number or a text. One without a value counts only where no default could take its place. */
function isSetting(key: string, value: unknown): boolean {
  return value === null ? !(key in clientSettingsDefaults) : typeof value !== "object" && value !== undefined;
}

/** The value as a number when it begins with a whole one; a setting such as a title or a name is a text in any case. */
function withNumber(key: string, value: unknown): unknown {
  const preset = (clientSettingsDefaults as Record<string, number | string>)[key];
  if (typeof preset === "string" && !/^\d+$/.test(preset)) return String(value);
  const number = Number.parseInt(String(value), 10);
  return Number.isNaN(number) ? value : number;
}
