import { createHash, randomBytes } from "node:crypto";
import { createReadStream, existsSync } from "node:fs";
import { rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import type { PluginManifest } from "../../client/modules/cmd/pluginRecords.ts";
import { Archive, EscapingEntry } from "../archive.ts";
import { move } from "../move.ts";
import { error, info, messageOf, warn } from "../quorlConsole.ts";
import { readManifest } from "./manifest.ts";
import type { PluginHost } from "./PluginHost.ts";
import { compareVersions, isVersion } from "./versions.ts";

export interface InstalledPackage {
  id: string;
  checksum: string;
  manifest: PluginManifest;
}

/**
 * Installs and removes plugins, one at a time: two simultaneous updates of a plugin would move each other's folders.
 */
export class PluginPackage {
  readonly #host: PluginHost;
  #last: Promise<unknown> = Promise.resolve();

  constructor(host: PluginHost) {
    this.#host = host;
  }

  /** Installs a plugin or updates it. An update keeps its settings and its data. */
  install = (zipPath: string): Promise<InstalledPackage> => this.runExclusive(() => this.#install(zipPath));

  /** Deletes a plugin and all of its data. */
  remove = (id: string): Promise<void> => this.runExclusive(() => this.#remove(id));

  /** Runs `work` after all earlier changes to plugins. */
  runExclusive<Result>(work: () => Promise<Result>): Promise<Result> {
    const turn = this.#last.then(work);
    this.#last = turn.catch(() => {});
    return turn;
  }

  async #install(zipPath: string): Promise<InstalledPackage> {
    const { paths, registry, activator } = this.#host;
    const checksum = await checksumOf(zipPath);
    info(`[plugins] install start: ${zipPath} (${checksum})`);
    const archive = await Archive.open(zipPath);
    const token = `${Date.now()}-${randomBytes(6).toString("hex")}`;
    const unpacked = join(paths.installRoot, token);
    let id = "";
    let backup = "";
    let isSwapped = false;
    try {
      await archive.extract(unpacked);
      const manifest = readManifest(unpacked);
      id = manifest.id;
      this.#checkHost(manifest.minHost);

      await activator.deactivate(id);
      const code = paths.pluginCode(id);
      if (existsSync(code)) {
        await rename(code, `${code}.backup-${token}`);
        backup = `${code}.backup-${token}`;
      }
      await move(unpacked, code);
      isSwapped = true;
      registry.upsert(id, { version: manifest.version, checksum, installedAt: Date.now() });
      info(`[plugin:${id}] installed v${manifest.version} ${checksum}`);
      if (backup) await this.#discard(backup, unpacked);
      return { id, checksum, manifest };
    } catch (failure) {
      if (failure instanceof EscapingEntry) error(`[plugins] zip-slip rejected: ${failure.entry}`);
      const about = `${id && ` (${id})`}: ${messageOf(failure)}${isSwapped ? " — rolling back" : ""}`;
      warn(`[plugins] install failed${about}`);
      if (isSwapped) await deleteFolder(paths.pluginCode(id));
      if (backup) await rename(backup, paths.pluginCode(id));
      await deleteFolder(unpacked);
      throw failure;
    } finally {
      archive.close();
    }
  }

  async #remove(id: string): Promise<void> {
    const { paths, registry, activator } = this.#host;
    if (!registry.get(id)) throw new Error(`plugin is not installed: ${id}`);
    await activator.deactivate(id);
    await deleteFolder(paths.pluginCode(id));
    await deleteFolder(paths.pluginData(id));
    registry.remove(id);
    info(`[plugin:${id}] removed`);
  }

  #checkHost(minHost: string | undefined): void {
    if (!minHost) return;
    const { hostVersion } = this.#host.options;
    const complaint = `plugin requires client >= ${minHost}`;
    if (!isVersion(hostVersion)) throw new Error(`${complaint} but client version is unknown`);
    if (compareVersions(minHost, hostVersion) > 0) throw new Error(`${complaint} (current ${hostVersion})`);
  }

  /**
   * Deletes the old code after an update. It is renamed first: after a crash, a half-deleted backup could be restored.
   */
  async #discard(backup: string, rest: string): Promise<void> {
    try {
      await rename(backup, rest);
      await deleteFolder(rest);
    } catch (failure) {
      warn(`[plugins] The old code can't be deleted: ${messageOf(failure)}`);
    }
  }
}

const deleteFolder = (path: string): Promise<void> => rm(path, { recursive: true, force: true, maxRetries: 3 });

async function checksumOf(file: string): Promise<string> {
  const hash = createHash("sha256");
  await pipeline(createReadStream(file), hash);
  return `sha256:${hash.digest("hex")}`;
}
