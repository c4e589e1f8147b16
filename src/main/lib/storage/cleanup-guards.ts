// Keeps the clean-ups away from work that is under way.
import { oneAtATime } from "@velmora/shared/utils/one-at-a-time.ts";

const heldFolders = new Set<string>();

/**
 * Until the returned function is called, the clean-up doesn't remove this folder, which is in one of the temporary
 * folders.
 */
export function holdTempFolder(folder: string): () => void {
  heldFolders.add(folder);
  return () => void heldFolders.delete(folder);
}

export function listHeldTempFolders(): string[] {
  return [...heldFolders];
}

/**
 * An import creates files before an index lists them, so it must not run at the same time as the clean-up of orphans.
 */
export const aloneWithOrphans = oneAtATime();
