// The temporary names of the archives that are being written. They are removed when the program ends: they would
// otherwise stay for ever, with all the private data of a backup.
import { rmSync } from "node:fs";

const unfinished = new Set<string>();

/** Returns a function to call when the archive is finished. */
export function noteUnfinishedArchive(path: string): () => void {
  unfinished.add(path);
  return () => void unfinished.delete(path);
}

export function removeUnfinishedArchives(): void {
  for (const path of unfinished) rmSync(path, { force: true });
}
