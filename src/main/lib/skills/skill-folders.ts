// What all folders of skills have in common: which of their entries are skills, and when two copies are equal.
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

/** For showing and editing. Skills come from elsewhere: a "SKILL.md" that leads out of its folder is refused. */
export function resolveSkillFile(folder: string): string {
  return resolveChildPath({ path: folder, label: "Skill" }, "SKILL.md");
}

/** The names of all skills in a folder, those behind links included, but not of folders that are still being copied. */
export function listSkillSlugs(folder: string): string[] {
  try {
    return readdirSync(folder).filter((name) => !isTransientSkillFolder(name) && hasSkillEntry(join(folder, name)));
  } catch {
    return [];
  }
}

/** Real subfolders whose name doesn't begin with a dot; none when the folder can't be read. */
export function listSkillDirNames(folder: string): string[] {
  try {
    return readdirSync(folder, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && !entry.name.startsWith("."))
      .map(({ name }) => name);
  } catch {
    return [];
  }
}

/**
 * The fingerprint of a skill's content. Hidden files, such as the record of an import, don't count, nor do links and what is
 * never copied.
 */
export function hashSkillDir(folder: string): string {
  const hash = createHash("sha256");
  // Sorted by code units, so that the fingerprint is the same in every language.
  for (const name of listSkillFiles(folder).sort()) {
    hash
      .update(`${name}\0`)
      .update(readFileSync(join(folder, name)))
      .update("\0");
  }
  return hash.digest("hex");
}

/** The same fingerprint of files that are known, without blocking. */
export async function hashSkillFiles(folder: string, names: readonly string[]): Promise<string> {
  const hash = createHash("sha256");
  for (const name of names.toSorted()) {
    hash.update(`${name}\0`);
    for await (const piece of createReadStream(join(folder, name))) hash.update(piece);
    hash.update("\0");
  }
  return hash.digest("hex");
}

/** Changes when a file of the fingerprint does, and is taken without reading any. */
export function stampSkillDir(folder: string): string {
  const stamps = listSkillFiles(folder).map((name) => {
    const { size, mtimeMs, ino } = statSync(join(folder, name));
    return `${name}\0${size}\0${mtimeMs}\0${ino}`;
  });
  return stamps.sort().join("\0");
}

/** The files that make up a skill's content, relative to its folder. */
export function listSkillFiles(folder: string, parent = ""): string[] {
  return readdirSync(join(folder, parent), { withFileTypes: true }).flatMap((entry) => {
    const name = parent + entry.name;
    if (entry.name.startsWith(".") || !defaultSkillCopyFilter(entry.name)) return [];
    if (entry.isDirectory()) return listSkillFiles(folder, `${name}/`);
    return entry.isFile() ? [name] : [];
  });
}
