// Finds out which of the mentioned files no longer exist. Files in places that the session may not use are never
// reported.
import { realpath } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import { isPathWithinRoot, realPath } from "../storage/real-path.ts";
import { exists } from "./file-changes.ts";

const MAX_PATHS = 1000;
const CONCURRENCY = 16;

/** Returns some of the given texts, unchanged and in their order. A relative path must be missing in all folders. */
export async function findMissingFilePaths(
  paths: unknown,
  authorizedRoots: readonly string[],
  basePaths: readonly string[],
): Promise<string[]> {
  if (!Array.isArray(paths) || authorizedRoots.length === 0) return [];
  const candidates = paths
    .slice(0, MAX_PATHS)
    .filter((path): path is string => typeof path === "string" && path !== "")
    .filter((path) => isAbsolute(path) || basePaths.length > 0);

  const roots = authorizedRoots.map((root) => realPath(root) ?? resolve(root));
  const isMissing = async (path: string): Promise<boolean> => {
    for (const place of isAbsolute(path) ? [path] : basePaths.map((base) => resolve(base, path))) {
      const location = await locateMissing(place);
      if (!location || !roots.some((root) => isPathWithinRoot(location, root))) return false;
    }
    return true;
  };

  const missing = new Set<number>();
  let next = 0;
  const work = async () => {
    while (next < candidates.length) {
      const index = next++;
      if (await isMissing(candidates[index]!)) missing.add(index);
    }
  };
  await Promise.all(Array.from({ length: CONCURRENCY }, work));
  return candidates.filter((_path, index) => missing.has(index));
}

/**
 * The real path that a missing file would have. Null if it exists, even as a broken link, or if that can't be found
 * out.
 */
async function locateMissing(path: string): Promise<string | null> {
  return (await exists(path)) ? null : resolveMissingPath(resolve(path));
}

/** Resolves the links of the deepest folder that still exists. */
async function resolveMissingPath(path: string): Promise<string> {
  const parent = dirname(path);
  if (parent === path) return path;
  return realpath(path).catch(async () => join(await resolveMissingPath(parent), basename(path)));
}
