// The marks in the file tree for files that the agent has changed.
import { normalizePathForCompare } from "./paths.ts";

export interface FileChange {
  path: string;
  kind: "created" | "edited";
  runId: string;
}

/** It stays until the next run begins, and is still true after the person has changed the file. */
export const LATEST_RUN = "本轮";

/**
 * Returns a function that tells a file's marks. The changes are grouped first because a run may have changed many
 * files.
 */
export function createFileChangeBadges(
  changes: readonly FileChange[],
  currentRunId: string | undefined,
): (path: string) => string[] {
  const keyOf = (path: string) => normalizePathForCompare(path, /^[A-Za-z]:/.test(path));
  const byFile = Map.groupBy(changes, ({ path }) => keyOf(path));
  return (path) => {
    const own = byFile.get(keyOf(path));
    if (!own) return [];
    const made = own.some((change) => change.kind === "created") ? "Velmora生成" : "Velmora修改";
    return own.some((change) => change.runId === currentRunId) ? [made, LATEST_RUN] : [made];
  };
}

const CHANGE_FADES_AFTER = 60_000;

/** Removes old marks. Returns the same map if there are none. */
export function pruneRecentChanges(
  recent: Map<string, Map<string, number>>,
  now: number,
): Map<string, Map<string, number>> {
  const isFresh = (time: number) => now - time < CHANGE_FADES_AFTER;
  if ([...recent.values()].every((files) => files.size > 0 && [...files.values()].every(isFresh))) return recent;
  const kept = new Map<string, Map<string, number>>();
  for (const [sessionId, files] of recent) {
    const fresh = new Map([...files].filter(([, time]) => isFresh(time)));
    if (fresh.size > 0) kept.set(sessionId, fresh);
  }
  return kept;
}
