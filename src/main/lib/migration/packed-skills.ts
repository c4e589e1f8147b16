// The skills of an unpacked archive, and what they mean for the skill library of this machine.
import { basename, join } from "node:path";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { isSkillLibraryMigrated } from "../skills/library-state.ts";
import { getLibrarySkillDir, listLibrarySkills } from "../skills/library-store.ts";
import { hashSkillFiles, hasSkillEntry, listSkillFiles } from "../skills/skill-folders.ts";
import { isTransientSkillFolder } from "../skills/skill-replacement.ts";
import { listEntries } from "../storage/folder-trees.ts";
import { ENTRIES, listOf, readJsonSafe } from "./archive-format.ts";
import { hasPersonalData, isFolder, type UnpackedArchive } from "./unpacked-archive.ts";

/** The names of the skills in a folder of the archive. */
export async function listPackedSkills(folder: string): Promise<string[]> {
  const entries = (await isFolder(folder)) ? await listEntries(folder) : [];
  return entries.filter((entry) => entry.isDirectory() && !isTransientSkillFolder(entry.name)).map(({ name }) => name);
}

/**
 * Whether the library has another skill of this name, which the packed one would hide in its workspace. A packed copy
 * of the library's own skill hides nothing.
 */
export async function hidesLibrarySkill(archive: UnpackedArchive, skill: string): Promise<boolean> {
  if (!isSkillLibraryMigrated() || !listLibrarySkills().some(({ slug }) => slug === basename(skill))) return false;
  return (await findInLibrary(archive, skill)) === undefined;
}

/**
 * Finds the skill in the library. An archive contains the library's skills in each workspace as well. If they were
 * imported as the workspace's own, they would hide those of the library, and the workspace would get no later version.
 * The skills of a share are compared with the library of this machine.
 */
export async function findInLibrary(
  archive: UnpackedArchive,
  skill: string,
): Promise<{ enabled?: unknown } | undefined> {
  if (!isSkillLibraryMigrated()) return undefined;
  const slug = basename(skill);
  if (!hasPersonalData(archive)) return (await isSameSkill(skill, getLibrarySkillDir(slug))) ? {} : undefined;
  const entries = listOf(await readJsonSafe(join(archive.tempDir, ENTRIES.library))).filter(isRecord);
  const entry = entries.find((candidate) => candidate.slug === slug);
  const isOfLibrary = entry && (await isSameSkill(skill, join(archive.tempDir, ENTRIES.librarySkill(slug))));
  return isOfLibrary ? entry : undefined;
}

async function isSameSkill(one: string, other: string): Promise<boolean> {
  if (!hasSkillEntry(other)) return false;
  const hashes = await Promise.all([one, other].map((folder) => hashSkillFiles(folder, listSkillFiles(folder))));
  return hashes[0] === hashes[1];
}
