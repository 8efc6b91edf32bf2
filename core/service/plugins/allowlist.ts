/*
 * Keeps the list of permitted plugin packages in memory, backed by a JSON file in the profile. The
 * constructor loads the file once, and later lists replace both copies. Lookups read only memory.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { error, info, messageOf, warn } from "../quorlConsole.ts";
import { isObject } from "../text.ts";
import { readJson, replaceJson } from "./jsonFile.ts";

interface AllowedPackage {
  id: unknown;
  name: unknown;
  checksum: unknown;
}

/**
 * The packages that the organisation allows, from a list that it puts into the profile. Without a list, every package
 * may run.
 */
export class PluginAllowlist {
  readonly #path: string;
  #rows: AllowedPackage[] | undefined;

  constructor(profileRoot: string) {
    this.#path = join(profileRoot, "allowlist.json");
    try {
      const file = readJson(this.#path);
      // Content without a `plugins` array counts as no list, whereas an empty array is a list that
      // permits nothing.
      if (!isObject(file) || !Array.isArray(file.plugins)) return;
      this.#rows = file.plugins.filter(isObject).map(allowedPackage);
      info(`[plugins] allowlist cache loaded: revision=${file.revision} plugins=${this.#rows.length}`);
    } catch (failure) {
      warn(`[plugins] The allowlist can't be read, so every plugin may run: ${messageOf(failure)}`);
    }
  }

  setList(list: { revision?: unknown; plugins?: Record<string, unknown>[] }): void {
    const rows = (list.plugins ?? []).map(allowedPackage);
    try {
      mkdirSync(join(this.#path, ".."), { recursive: true });
      replaceJson(this.#path, { revision: list.revision, plugins: rows });
    } catch (failure) {
      error(`[plugins] allowlist write failed: ${messageOf(failure)}`);
      throw failure;
    }
    // Reached only after the file is written, so a failed write leaves the previous list in force.
    this.#rows = rows;
    info(`[plugins] allowlist updated: revision=${list.revision} plugins=${rows.length}`);
  }

  hasCache = (): boolean => this.#rows !== undefined;

  /**
   * Needs the same ID and checksum in one row; the name isn't compared. Also false without a list,
   * which only `hasCache` tells apart from a mismatch.
   */
  verify = (id: string, checksum: string | undefined): boolean =>
    this.#rows?.some((row) => row.id === id && row.checksum === checksum) ?? false;
}

const allowedPackage = ({ id, name, checksum }: Record<string, unknown>): AllowedPackage => ({
  id,
  name: name ?? id,
  checksum,
});
