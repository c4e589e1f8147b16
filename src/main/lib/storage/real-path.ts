// Where paths really lead, for the question whether one lies inside a folder: no link can lead it out unnoticed.
import { lstatSync, realpathSync } from "node:fs";
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from "node:path";

/** The system's own answer, which on macOS and Windows has the letters as they stand on the disk. */
export function realPath(path: string): string | undefined {
  try {
    return realpathSync.native(path);
  } catch {
    return undefined;
  }
}

/** With every link resolved. Of a path that doesn't exist yet, its nearest existing parent is resolved. */
export function resolveGuardedRealPath(path: string): string {
  const absolute = resolve(path);
  const missing: string[] = [];
  let existing = absolute;
  // A link that leads nowhere counts as existing.
  while (!lstatSync(existing, { throwIfNoEntry: false })) {
    const parent = dirname(existing);
    if (parent === existing) return absolute;
    missing.unshift(basename(existing));
    existing = parent;
  }
  try {
    // The same resolver as above: only the system knows where a mapped drive or a short name on Windows leads.
    return join(realpathSync.native(existing), ...missing);
  } catch {
    return absolute;
  }
}

/** Whether a path is the folder itself or below it. Both must be resolved. */
export function isPathWithinRoot(path: string, root: string): boolean {
  const way = relative(root, path);
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** Of a real path. A root may be a file, which then admits itself only; one that is gone holds nothing. */
export function isUnder(realPlace: string, root: string): boolean {
  return isPathWithinRoot(realPlace, realPath(root) ?? resolve(root));
}
