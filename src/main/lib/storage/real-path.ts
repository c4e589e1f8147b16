// Resolves links in paths, to find out reliably whether a path is inside a folder.
import { lstatSync, realpathSync } from "node:fs";
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from "node:path";

/** Undefined if the path doesn't exist. On macOS and Windows, the result has the upper and lower case of the disk. */
export function realPath(path: string): string | undefined {
  try {
    return realpathSync.native(path);
  } catch {
    return undefined;
  }
}

/** The path without links. If it doesn't exist yet, those of its nearest existing parent are resolved. */
export function resolveGuardedRealPath(path: string): string {
  const absolute = resolve(path);
  const missing: string[] = [];
  let existing = absolute;
  // A broken link counts as existing.
  while (!lstatSync(existing, { throwIfNoEntry: false })) {
    const parent = dirname(existing);
    if (parent === existing) return absolute;
    missing.unshift(basename(existing));
    existing = parent;
  }
  try {
    // Uses the system's function too, since only that can resolve mapped drives and short names on Windows.
    return join(realpathSync.native(existing), ...missing);
  } catch {
    return absolute;
  }
}

/** Whether the path is the folder itself or inside it. Both must be without links. */
export function isPathWithinRoot(path: string, root: string): boolean {
  const way = relative(root, path);
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/**
 * `realPlace` must be without links. If the root is a file, only that file counts. If it doesn't exist, nothing does.
 */
export function isUnder(realPlace: string, root: string): boolean {
  return isPathWithinRoot(realPlace, realPath(root) ?? resolve(root));
}
