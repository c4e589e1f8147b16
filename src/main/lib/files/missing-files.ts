// Tells which of many mentioned files are gone. Nothing is said about places that the session may not see.
import { realpath } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, resolve } from "node:path";
import { isPathWithinRoot, realPath } from "../storage/real-path.ts";
import { exists } from "./file-changes.ts";

const MAX_PATHS = 1000;
const CONCURRENCY = 16;

/** Those of the given texts, unchanged and in their order. A relative one must be missing from every base. */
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

/** Where a missing file would lie. Null when it exists, if only as a dead link, or when nobody can say. */
async function locateMissing(path: string): Promise<string | null> {
  return (await exists(path)) ? null : resolveMissingPath(resolve(path));
}

/** By the real place of the deepest folder that is still there. */
async function resolveMissingPath(path: string): Promise<string> {
  const parent = dirname(path);
  if (parent === path) return path;
  return realpath(path).catch(async () => join(await resolveMissingPath(parent), basename(path)));
}
