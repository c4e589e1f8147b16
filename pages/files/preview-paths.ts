// One name for each previewed file, however it was called.

interface PreviewFile {
  filePath: string;
  dirPath?: string;
  gitRoot?: string;
  basePaths?: readonly string[];
}

const isWindowsStyle = (path: string) => /^(?:[A-Za-z]:[/\\]|\\\\)/.test(path);
const isRooted = (path: string) => /^(?:[/\\]|[A-Za-z]:[/\\])/.test(path);

export function resolvePreviewCacheKey({ filePath, dirPath, gitRoot, basePaths = [] }: PreviewFile): string {
  const base = [...basePaths, gitRoot, dirPath].find((path) => path?.trim());
  if (isRooted(filePath) || !base) return normalizePreviewPath(filePath);
  return normalizePreviewPath(`${base.replace(/[/\\]+$/, "")}/${filePath}`, isWindowsStyle(base));
}

/** Without "." and ".." as far as they can be resolved. Letter case only counts where the system says so. */
export function normalizePreviewPath(path: string, ignoresCase: boolean = isWindowsStyle(path.trim())): string {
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
