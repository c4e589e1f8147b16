// Which files change while a run works, for its record: also those that a command or a skill writes. The folder watcher tells
// of every change in the places of works.
import { statSync } from "node:fs";
import { resolve } from "node:path";
import type { ChangedFile } from "@velmora/shared/types/agent-message.ts";
import { isPathWithinRoot } from "../storage/real-path.ts";

/** Of a run that unpacks a whole project, nobody looks at more. */
const MOST_KEPT = 500;
/** The watcher's word comes a moment after the change. */
const TOLD_WITHIN_MS = 3000;
/** The time of a file may be that much behind. */
const CLOCK_TICK_MS = 20;
const INTERNAL = /[/\\]\.(?:git|context)(?:[/\\]|$)/;

interface Collection {
  folders: readonly string[];
  /** Whether another run could have changed the file as well. */
  paths: Map<string, boolean>;
}

const collections = new Set<Collection>();
const ownChanges = new Map<string, NodeJS.Timeout>();

/** The person changes the file, and not the agent. */
export function noteOwnChange(path: string): void {
  const key = resolve(path);
  clearTimeout(ownChanges.get(key));
  ownChanges.set(key, setTimeout(() => ownChanges.delete(key), TOLD_WITHIN_MS).unref());
}

/** For the watcher. */
export function tellOfChange(path: string): void {
  if (collections.size === 0 || INTERNAL.test(path) || ownChanges.has(path)) return;
  const owners = [...collections].filter(({ folders }) => folders.some((folder) => isPathWithinRoot(path, folder)));
  for (const { paths } of owners) {
    if (paths.size < MOST_KEPT || paths.has(path)) paths.set(path, owners.length > 1 && paths.get(path) !== false);
  }
}

export interface ChangeCollection {
  /** The files that are there now. Later calls give none. */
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
        // Some file systems know no time of birth.
        const isNew = info.birthtimeMs === 0 || info.birthtimeMs >= startedAt - CLOCK_TICK_MS;
        const marks = { ...(isNew && { isNew }), ...(isShared && { isShared }) };
        return { path, updatedAt: Math.round(info.mtimeMs), ...marks };
      });
    },
  };
}
