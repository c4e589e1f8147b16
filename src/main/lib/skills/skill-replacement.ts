// Replaces a skill's folder so that after a crash either the old or the new one is complete. The new folder is created
// beside the old one. The old one is then renamed, and the new one gets its name. The next start removes what is left.
import { cpSync, lstatSync, readdirSync, realpathSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { renameWhenFree } from "../../../host/busy-files.ts";
import { rmSyncWithRetry } from "../storage/fs-retry.ts";

/**
 * Temporary names: a new folder that is being created, an old one that was replaced, and a copy from another workspace.
 */
const TRANSIENT_NAME = /^\.(?<slug>.+)\.(?<role>updating|replaced|importing-[0-9a-f-]{36})$/;

/** The beginning of the names of temporary folders for imports to the library. */
export const STAGING_PREFIX = ".staging-";

export function isTransientSkillFolder(name: string): boolean {
  return TRANSIENT_NAME.test(name);
}

/** `make` must create the folder at the path that it gets. If it fails, nothing has changed. */
export function replaceSkillFolder(skillDir: string, make: (newDir: string) => void): void {
  const [updating, replaced] = [beside(skillDir, "updating"), beside(skillDir, "replaced")];
  try {
    remove(updating);
    make(updating);
    swapIn(updating, skillDir, replaced);
  } catch (error) {
    removeQuietly(updating);
    throw error;
  }
  removeQuietly(replaced);
}

/**
 * Only renames, so that it is fast for large skills too. Afterwards the old folder is at the place of the new one, and
 * the caller removes it.
 */
export function moveSkillFolder(newDir: string, skillDir: string): void {
  const replaced = beside(skillDir, "replaced");
  if (!swapIn(newDir, skillDir, replaced)) return;
  try {
    rename(replaced, newDir);
  } catch {
    removeQuietly(replaced);
  }
}

const beside = (skillDir: string, role: string) => join(dirname(skillDir), `.${basename(skillDir)}.${role}`);

/** Returns whether there was an old folder, which is now at `replaced`. */
function swapIn(newDir: string, skillDir: string, replaced: string): boolean {
  const isOccupied = lstatSync(skillDir, { throwIfNoEntry: false }) !== undefined;
  if (isOccupied) {
    remove(replaced);
    rename(skillDir, replaced);
  }
  try {
    rename(newDir, skillDir);
  } catch (error) {
    if (isOccupied) rename(replaced, skillDir);
    throw error;
  }
  return isOccupied;
}

/** Copies the folder, or those of its files that the filter accepts. If the skill is a link, its target is copied. */
export function copySkillFolder(source: string, target: string, filter?: (path: string) => boolean): void {
  // Relative links aren't changed, since absolute ones would lead into the source.
  cpSync(realpathSync(source), target, { recursive: true, verbatimSymlinks: true, filter });
}

/** Called at start: restores a skill if replacing it was interrupted, and removes temporary folders. Never throws. */
export function restoreReplacedSkills(skillsDir: string): void {
  for (const name of listNames(skillsDir)) {
    const { slug, role } = TRANSIENT_NAME.exec(name)?.groups ?? {};
    if (!slug) continue;
    const isMissing = lstatSync(join(skillsDir, slug), { throwIfNoEntry: false }) === undefined;
    try {
      if (role === "replaced" && isMissing) {
        rename(join(skillsDir, name), join(skillsDir, slug));
        console.warn(`[技能] 上次更新中断，已恢复原有技能: ${join(skillsDir, slug)}`);
      } else remove(join(skillsDir, name));
    } catch (error) {
      console.error(`[技能] 清理中断的更新失败: ${join(skillsDir, name)}`, error);
    }
  }
}

/** Called at start: removes imports that were interrupted by a crash. Never throws. */
export function removeStagedSkills(libraryDir: string): void {
  for (const name of listNames(libraryDir)) if (name.startsWith(STAGING_PREFIX)) removeQuietly(join(libraryDir, name));
}

function listNames(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}

function rename(from: string, to: string): void {
  renameWhenFree(from, to);
}

function remove(path: string): void {
  rmSyncWithRetry(path, { recursive: true, force: true });
}

function removeQuietly(path: string): void {
  try {
    remove(path);
  } catch (error) {
    console.warn(`[技能] 清理临时目录失败: ${path}`, error);
  }
}
