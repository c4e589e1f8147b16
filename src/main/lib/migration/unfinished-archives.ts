// The archives that are being written, each under a temporary name beside its place. One that the program's end cuts off would
// stay there for ever, with all that a backup holds.
import { rmSync } from "node:fs";

const unfinished = new Set<string>();

/** Gives the function that tells of its end. */
export function noteUnfinishedArchive(path: string): () => void {
  unfinished.add(path);
  return () => void unfinished.delete(path);
}

export function removeUnfinishedArchives(): void {
  for (const path of unfinished) rmSync(path, { force: true });
}
