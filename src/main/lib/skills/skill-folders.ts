// Functions for all folders of skills: which of their entries are skills, and whether two copies are the same.
import { createHash } from "node:crypto";
import { createReadStream, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { defaultSkillCopyFilter } from "../storage/default-skills.ts";
import { resolveChildPath } from "../workspaces/edited-folder.ts";
import { isTransientSkillFolder } from "./skill-replacement.ts";

/** A skill is a folder with a "SKILL.md". */
export function hasSkillEntry(folder: string): boolean {
  return statSync(join(folder, "SKILL.md"), { throwIfNoEntry: false })?.isFile() ?? false;
}

/**
 * For showing and editing. Fails if "SKILL.md" is a link that leads out of the folder, since skills may come from
 * strangers.
 */
export function resolveSkillFile(folder: string): string {
  return resolveChildPath({ path: folder, label: "Skill" }, "SKILL.md");
}

/** The names of all skills in a folder. Links are included, but not folders that are still being copied. */
export function listSkillSlugs(folder: string): string[] {
  try {
    return readdirSync(folder).filter((name) => !isTransientSkillFolder(name) && hasSkillEntry(join(folder, name)));
  } catch {
    return [];
  }
}

/** The subfolders whose names don't begin with a dot, without links. Empty if the folder can't be read. */
export function listSkillDirNames(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && !entry.name.startsWith("."))
      .map(({ name }) => name);
  } catch {
    return [];
  }
}

/** The hash of a skill's content. Hidden files, links, and files that are never copied don't count. */
export function hashSkillDir(folder: string): string {
  const hash = createHash("sha256");
  // Sorted by character codes, so that the hash doesn't depend on the language.
  for (const name of listSkillFiles(folder).sort()) {
    hash
      .update(`${name}\0`)
      .update(readFileSync(join(folder, name)))
      .update("\0");
  }
  return hash.digest("hex");
}

/** The same hash for a known list of files, without blocking. */
export async function hashSkillFiles(folder: string, names: readonly string[]): Promise<string> {
  const hash = createHash("sha256");
  for (const name of names.toSorted()) {
    hash.update(`${name}\0`);
    for await (const piece of createReadStream(join(folder, name))) hash.update(piece);
    hash.update("\0");
  }
  return hash.digest("hex");
}

/** A string that changes with the skill's files. Unlike the hash, it needs no reading of them. */
export function stampSkillDir(folder: string): string {
  const stamps = listSkillFiles(folder).map((name) => {
    const { size, mtimeMs, ino } = statSync(join(folder, name));
    return `${name}\0${size}\0${mtimeMs}\0${ino}`;
  });
  return stamps.sort().join("\0");
}

/** The files of a skill's content, relative to its folder. */
export function listSkillFiles(folder: string, parent = ""): string[] {
  return readdirSync(join(folder, parent), { withFileTypes: true }).flatMap((entry) => {
    const name = parent + entry.name;
    if (entry.name.startsWith(".") || !defaultSkillCopyFilter(entry.name)) return [];
    if (entry.isDirectory()) return listSkillFiles(folder, `${name}/`);
    return entry.isFile() ? [name] : [];
  });
}
