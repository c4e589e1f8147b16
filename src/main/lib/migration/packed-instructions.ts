// The files in an archive that the agent follows without being asked.
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { listEntries } from "../storage/folder-trees.ts";
import { ENTRIES } from "./archive-format.ts";
import { findPackedFiles, isFolder, type UnpackedArchive } from "./unpacked-archive.ts";

/** Some systems also find them under other spellings, such as with an invisible character, or "ſ" in place of "s". */
const INSTRUCTIONS = /^(?:agents|claude|project)\.md$/iu;

/** Removes them from the unpacked archive, in the files of projects and of sessions. Returns how many there were. */
export async function leaveOutInstructions(archive: UnpackedArchive): Promise<number> {
  const folders = [join(archive.tempDir, ENTRIES.sessionFolder(""))];
  for (const entry of archive.manifest.workspaces) folders.push((await findPackedFiles(archive, entry)) ?? "");
  let count = 0;
  for (const folder of folders) if (folder && (await isFolder(folder))) count += await removeFrom(folder);
  return count;
}

async function removeFrom(folder: string): Promise<number> {
  let count = 0;
  for (const entry of await listEntries(folder)) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) count += await removeFrom(path);
    else if (INSTRUCTIONS.test(entry.name.replace(/\p{Cf}/gu, ""))) {
      await rm(path);
      count += 1;
    }
  }
  return count;
}
