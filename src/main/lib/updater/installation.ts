// The folder of an installed build. It contains "versions/1.2.3" for each version, the file "current" with the present
// version, and the program that starts it. Files in use are never replaced. The start script loads this file before the
// packages are available, so it must not import any of them.
import { existsSync, rmSync, writeFileSync } from "node:fs";
import { readdir, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { renameWhenFree } from "../../../host/busy-files.ts";

/** The name of a file in a version's folder. */
export const INSTALLED_MARK = "installed-build";
export const START_SCRIPT = "scripts/installed/start.ts";
export const nodeProgram = (platform: string = process.platform) => `runtime/node${platform === "win32" ? ".exe" : ""}`;

/** Checked strictly, because the version becomes the name of a folder. */
export function isVersion(text: unknown): text is string {
  return typeof text === "string" && /^\d{1,9}\.\d{1,9}\.\d{1,9}$/.test(text);
}

export const compareVersions = (one: string, other: string) => one.localeCompare(other, "en", { numeric: true });

/** Undefined if the program was only unpacked from an archive. */
export function findInstallation(versionFolder: string): string | undefined {
  const versions = dirname(versionFolder);
  return basename(versions) === "versions" && isVersion(basename(versionFolder)) ? dirname(versions) : undefined;
}

/** The folder gets this name only when it is complete. */
export const folderOfVersion = (home: string, version: string) => join(home, "versions", version);

const failureMark = (home: string, version: string) => `${folderOfVersion(home, version)}.failed`;

export function setCurrentVersion(home: string, version: string): void {
  writeFileSync(join(home, "current.new"), version, { flush: true });
  renameWhenFree(join(home, "current.new"), join(home, "current"));
  rmSync(failureMark(home, version), { force: true });
}

export function markAsFailed(home: string, version: string): void {
  writeFileSync(failureMark(home, version), "");
}

export function hasFailed(home: string, version: string): boolean {
  return existsSync(failureMark(home, version));
}

/**
 * Keeps the running version, the last one before it, and newer ones that haven't been started. If an old one is still
 * in use, the next start removes it.
 */
export async function removeOldVersions(home: string, running: string): Promise<void> {
  const others = (await readdir(join(home, "versions"))).filter((name) => isVersion(name) && name !== running);
  const failed = others.filter((version) => hasFailed(home, version));
  const older = others.filter((version) => !failed.includes(version) && compareVersions(version, running) < 0);
  for (const version of [...failed, ...older.sort(compareVersions).slice(0, -1)]) {
    // Renamed first, since an incomplete folder with this name would count as a version.
    const doomed = `${folderOfVersion(home, version)}.${process.pid}.partial`;
    try {
      renameWhenFree(folderOfVersion(home, version), doomed);
      await rm(doomed, { recursive: true });
    } catch (error) {
      console.warn(`[更新] 旧版本 ${version} 暂时无法删除:`, error);
    }
  }
}

/** `caches` has a folder for each version whose compiled code is kept there. That of versions which are gone is removed. */
export async function removeOldCaches(home: string, caches: string): Promise<void> {
  if (!existsSync(caches)) return;
  for (const version of (await readdir(caches)).filter(isVersion)) {
    if (!existsSync(folderOfVersion(home, version))) await rm(join(caches, version), { recursive: true, force: true });
  }
}
