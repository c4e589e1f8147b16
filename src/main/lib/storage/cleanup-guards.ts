// Keeps the clean-ups away from work that is under way.

const heldFolders = new Set<string>();

/** The clean-up spares this folder inside a managed temporary one, until the returned function is called. */
export function holdTempFolder(folder: string): () => void {
  heldFolders.add(folder);
  return () => void heldFolders.delete(folder);
}

export function listHeldTempFolders(): string[] {
  return [...heldFolders];
}

let lastTurn: Promise<unknown> = Promise.resolve();

/** An import puts files in place before an index names them, so it and the removal of orphans take turns. */
export function takeTurnWithOrphans<Result>(work: () => Promise<Result>): Promise<Result> {
  const turn = lastTurn.then(work);
  // Whoever asked for the turn learns of its failure.
  lastTurn = turn.catch(() => {});
  return turn;
}
