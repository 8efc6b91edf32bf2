import { join } from "node:path";
import type { PluginManifest } from "../../client/modules/cmd/pluginRecords.ts";
import { isObject } from "../text.ts";
import { readJson } from "./jsonFile.ts";

const mark = "@i18n:";

/**
 * Returns the manifest in the given language. Values such as "@i18n:KEY" are replaced with texts from the plugin's file
 * "i18n/LANGUAGE.json", or from the English one if they are missing there.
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
    // A plugin also works without its texts.
    return {};
  }
}
