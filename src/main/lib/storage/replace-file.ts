// Saves a person's own file. If anything fails, for instance because the disk is full, the old content stays complete.
import { randomUUID } from "node:crypto";
import { constants } from "node:fs";
import { access, chmod, rm, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { renameWhenFree } from "../../../host/busy-files.ts";
import { realPath } from "./real-path.ts";

/** Creates the file if necessary. An existing file keeps its mode, and a link stays a link. */
export async function replaceFile(
  path: string,
  content: string | Uint8Array | AsyncIterable<Uint8Array>,
): Promise<void> {
  const target = realPath(path) ?? path;
  const old = await stat(target).catch(() => null);
  // Checked here, because renaming would also replace a file that is write-protected.
  if (old) await access(target, constants.W_OK);
  const aside = join(dirname(target), `.${randomUUID()}.tmp`);
  try {
    await writeFile(aside, content, { flag: "wx", flush: true, mode: old?.mode });
    if (old) await chmod(aside, old.mode);
    renameWhenFree(aside, target);
  } catch (error) {
    await rm(aside, { force: true });
    throw error;
  }
}
