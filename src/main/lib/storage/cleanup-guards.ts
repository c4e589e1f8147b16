// Keeps the clean-ups away from work that is under way.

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

let lastTurn: Promise<unknown> = Promise.resolve();

/**
 * An import creates files before an index lists them, so it must not run at the same time as the clean-up of orphans.
 */
export function takeTurnWithOrphans<Result>(work: () => Promise<Result>): Promise<Result> {
  const turn = lastTurn.then(work);
  // Ignored here: the failure is passed on to the caller.
  lastTurn = turn.catch(() => {});
  return turn;
}
