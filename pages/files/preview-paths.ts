// Finds the location of a previewed file, and normalizes its path.
import type { FileAccess } from "@velmora/shared/types/files.ts";
import { isRootedPath, isSameOrInside, isWindowsPath, uniqueNonEmptyStrings } from "../rules/paths.ts";
import type { PreviewTarget } from "../state/files.ts";

interface PreviewFile {
  filePath: string;
  dirPath?: string;
  gitRoot?: string;
  basePaths?: readonly string[];
}

export function mergeCandidateBasePaths(
  paths: readonly string[] | null | undefined,
  ...further: (string | null | undefined)[]
): string[] {
  return uniqueNonEmptyStrings([...(paths ?? []), ...further]);
}

/** Uses the first folder that is defined. If that is empty, the path isn't changed. */
export function resolvePreviewFilePath(target: PreviewTarget, fallbackFolder: string): string {
  const { filePath } = target;
  const base = (target.previewOnly ? target.basePaths?.[0] : target.gitRoot) ?? target.dirPath ?? fallbackFolder;
  if (isRootedPath(filePath) || !base) return filePath;
  return `${base.replace(/[/\\]+$/, "")}/${filePath.replace(/^[/\\]+/, "")}`;
}

/**
 * Returns the path for display. It is relative to the outermost known folder that contains the file, or absolute if
 * there is none.
 */
export function shownPath({ filePath, dirPath = "", basePaths = [] }: PreviewFile): string {
  const [outermost] = [...basePaths, dirPath]
    .filter((base) => isSameOrInside(base, filePath))
    .toSorted((a, b) => a.length - b.length);
  return outermost ? filePath.slice(outermost.length).replace(/^[/\\]+/, "") || filePath : filePath;
}

export function getParentDirectory(path: string, fallback: string): string {
  const end = Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\"));
  return end > 0 ? path.slice(0, end) : fallback;
}

export function buildOpenFileContext(
  sessionId: string,
  { basePaths, gitRoot, dirPath }: PreviewTarget,
  fallbackFolder: string,
): FileAccess {
  return { sessionId, candidateBasePaths: mergeCandidateBasePaths(basePaths, gitRoot, dirPath, fallbackFolder) };
}

export function resolvePreviewCacheKey({ filePath, dirPath, gitRoot, basePaths = [] }: PreviewFile): string {
  const base = [...basePaths, gitRoot, dirPath].find((path) => path?.trim());
  if (isRootedPath(filePath) || !base) return normalizePreviewPath(filePath);
  return normalizePreviewPath(`${base.replace(/[/\\]+$/, "")}/${filePath}`, isWindowsPath(base));
}

/** Resolves "." and ".." where possible. Upper and lower case only differ if the file system distinguishes them. */
export function normalizePreviewPath(path: string, ignoresCase: boolean = isWindowsPath(path.trim())): string {
  const slashed = path.trim().replaceAll("\\", "/");
  const [start] = /^(?:[A-Za-z]:(?=\/|$)|\/\/|\/|)/.exec(slashed)!;
  const kept: string[] = [];
  for (const segment of slashed.slice(start.length).split("/")) {
    if (segment === "" || segment === ".") continue;
    if (segment !== "..") kept.push(segment);
    else if (kept.length > 0 && kept.at(-1) !== "..") kept.pop();
    else if (!start) kept.push(segment);
  }
  const normalized = start.toLowerCase() + kept.join("/");
  return ignoresCase ? normalized.toLowerCase() : normalized;
}
