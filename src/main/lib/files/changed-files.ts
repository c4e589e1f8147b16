// Finds out which files change during a run, including those that commands and skills write. The folder watcher reports
// the changes.
import { statSync } from "node:fs";
import { resolve } from "node:path";
import type { ChangedFile } from "@velmora/shared/types/agent-message.ts";
import { isPathWithinRoot } from "../storage/real-path.ts";

/** The limit for runs that change very many files, for instance by unpacking a project. */
const MOST_KEPT = 500;
/** How long after a change the folder watcher may still report it. */
const TOLD_WITHIN_MS = 3000;
/** The time of a file may be behind the clock by this much. */
const CLOCK_TICK_MS = 20;
const INTERNAL = /[/\\]\.(?:git|context)(?:[/\\]|$)/;

interface Collection {
  folders: readonly string[];
  /** For each changed file, whether another run may have changed it as well. */
  paths: Map<string, boolean>;
}

const collections = new Set<Collection>();
const ownChanges = new Map<string, NodeJS.Timeout>();

/** Call this if the person changes a file, so that the change doesn't count as the agent's. */
export function noteOwnChange(path: string): void {
  const key = resolve(path);
  clearTimeout(ownChanges.get(key));
  ownChanges.set(key, setTimeout(() => ownChanges.delete(key), TOLD_WITHIN_MS).unref());
}

/** Called by the folder watcher. */
export function tellOfChange(path: string): void {
  if (collections.size === 0 || INTERNAL.test(path) || ownChanges.has(path)) return;
  const owners = [...collections].filter(({ folders }) => folders.some((folder) => isPathWithinRoot(path, folder)));
  for (const { paths } of owners) {
    if (paths.size < MOST_KEPT || paths.has(path)) paths.set(path, owners.length > 1 && paths.get(path) !== false);
  }
}

export interface ChangeCollection {
  /** Returns the changed files that still exist. Further calls return none. */
  end(): ChangedFile[];
}

export function collectChanges(folders: readonly string[], startedAt = Date.now()): ChangeCollection {
  const collection: Collection = { folders, paths: new Map() };
  collections.add(collection);
  return {
    end() {
      if (!collections.delete(collection)) return [];
      return [...collection.paths].flatMap(([path, isShared]) => {
        const info = statSync(path, { throwIfNoEntry: false });
        if (!info?.isFile()) return [];
        // On some file systems, files have no time of creation.
        const isNew = info.birthtimeMs === 0 || info.birthtimeMs >= startedAt - CLOCK_TICK_MS;
        const marks = { ...(isNew && { isNew }), ...(isShared && { isShared }) };
        return { path, updatedAt: Math.round(info.mtimeMs), ...marks };
      });
    },
  };
}
