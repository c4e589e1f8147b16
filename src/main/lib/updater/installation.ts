// The folder of an installed build: "versions/1.2.3" for each version, a one-line file "current", and the launcher that
// starts that one. No file in use is ever replaced. The start script loads this before the packages are linked, so it imports
// none of them.
import { existsSync, rmSync, writeFileSync } from "node:fs";
import { readdir, rm } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { renameWhenFree } from "../../../host/busy-files.ts";

/** Inside a version's folder. */
export const INSTALLED_MARK = "installed-build";
export const START_SCRIPT = "scripts/installed/start.ts";
export const nodeProgram = (platform: string = process.platform) => `runtime/node${platform === "win32" ? ".exe" : ""}`;

/** It becomes the name of a folder. */
export function isVersion(text: unknown): text is string {
  return typeof text === "string" && /^\d{1,9}\.\d{1,9}\.\d{1,9}$/.test(text);
}

export const compareVersions = (one: string, other: string) => one.localeCompare(other, "en", { numeric: true });

/** Undefined for an archive that was only unpacked. */
export function findInstallation(versionFolder: string): string | undefined {
  const versions = dirname(versionFolder);
  return basename(versions) === "versions" && isVersion(basename(versionFolder)) ? dirname(versions) : undefined;
}

/** It gets this name only when it is whole. */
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

/** Keeps the running version, the one before it, and newer ones that wait. What is still in use goes at the next start. */
export async function removeOldVersions(home: string, running: string): Promise<void> {
  const others = (await readdir(join(home, "versions"))).filter((name) => isVersion(name) && name !== running);
  const failed = others.filter((version) => hasFailed(home, version));
  const older = others.filter((version) => !failed.includes(version) && compareVersions(version, running) < 0);
  for (const version of [...failed, ...older.sort(compareVersions).slice(0, -1)]) {
    // Under its own name, half a folder would count as a whole version.
    const doomed = `${folderOfVersion(home, version)}.${process.pid}.partial`;
    try {
      renameWhenFree(folderOfVersion(home, version), doomed);
      await rm(doomed, { recursive: true });
    } catch (error) {
      console.warn(`[更新] 旧版本 ${version} 暂时无法删除:`, error);
    }
  }
}
