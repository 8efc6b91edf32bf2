import { join } from "node:path";
import type { PluginManifest } from "../../client/modules/cmd/pluginRecords.ts";
import { isObject } from "../text.ts";
import { readJson } from "./jsonFile.ts";

const mark = "@i18n:";

/**
 * The manifest in the user's language. Its texts "@i18n:KEY" stand in the plugin's files "i18n/LANGUAGE.json"; what the
 * language lacks is taken from the English ones.
 */
export function resolveTexts(manifest: PluginManifest, codeDir: string, language: string): PluginManifest {
  const texts = { ...readTexts(codeDir, "en"), ...readTexts(codeDir, language) };
  const resolve = (value: unknown): unknown => {
    if (typeof value === "string" && value.startsWith(mark)) {
      const key = value.slice(mark.length);
      return Object.hasOwn(texts, key) ? String(texts[key]) : key;
    }
    if (Array.isArray(value)) return value.map(resolve);
    if (!isObject(value)) return value;
    return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, resolve(member)]));
  };
  return resolve(manifest) as PluginManifest;
}

function readTexts(codeDir: string, language: string): Record<string, unknown> {
  try {
    const texts = readJson(join(codeDir, "i18n", `${language}.json`));
    return isObject(texts) ? texts : {};
  } catch {
    // A damaged file counts as none: a plugin works without its texts.
    return {};
  }
}
