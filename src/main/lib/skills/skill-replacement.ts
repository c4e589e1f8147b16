// Puts a skill's folder in place, so that a crash at any moment leaves the old skill or the new one, whole. The new folder is
// made beside its place, the old one is renamed aside, and the new one renamed into place. The next start tidies up.
import { cpSync, lstatSync, readdirSync, realpathSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { renameWhenFree } from "../../../host/busy-files.ts";
import { rmSyncWithRetry } from "../storage/fs-retry.ts";

/** On the way: a new folder being made, an old one set aside, and a copy of another workspace's skill. */
const TRANSIENT_NAME = /^\.(?<slug>.+)\.(?<role>updating|replaced|importing-[0-9a-f-]{36})$/;

/** Begins the name of a folder beside the library's skills in which an import is put together. */
export const STAGING_PREFIX = ".staging-";

export function isTransientSkillFolder(name: string): boolean {
  return TRANSIENT_NAME.test(name);
}

/** `make` gets the path of a folder that it creates. When it fails, nothing has changed. */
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

/** By renames alone, however large the skill: the old folder ends up where the new one was, for its owner to remove. */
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

/** True when there was a folder, which now lies at `replaced`. */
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

/** The whole folder, or what the filter lets through. A skill that is a link is copied as the folder behind it. */
export function copySkillFolder(source: string, target: string, filter?: (path: string) => boolean): void {
  // Links inside stay as they are written: made absolute, they would point into the source.
  cpSync(realpathSync(source), target, { recursive: true, verbatimSymlinks: true, filter });
}

/** At start: brings back a skill whose replacement was cut off, and removes what is left over. Never throws. */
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

/** At start: removes the imports that a crash has cut off. Never throws. */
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
