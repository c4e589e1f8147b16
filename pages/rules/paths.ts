// Compares and splits paths. Both kinds of slashes are allowed, and on Windows letter case doesn't matter.

export function isRootedPath(path: string): boolean {
  return path.startsWith("/") || isWindowsPath(path);
}

/** With a drive, or in another computer's folder. Letter case doesn't matter there. */
export function isWindowsPath(path: string): boolean {
  return /^(?:[A-Za-z]:[/\\]|\\\\)/.test(path);
}

/** The last name in a path, even if the path ends with a slash. */
export function baseName(path: string): string {
  return path.split(/[/\\]/).findLast((part) => part !== "") ?? path;
}

/** The slug of the workspace in whose own folder the path lies. A folder of the person's has none. */
export function ownerSlug(path: string): string | undefined {
  const names = path.split(/[/\\]/);
  return names[names.lastIndexOf("workspace-files") - 1];
}

/** Everything before the last slash. Empty for the top folder. */
export function parentDirectory(path: string): string {
  const slashed = path.replaceAll("\\", "/");
  const end = slashed.lastIndexOf("/");
  return end > 0 ? slashed.slice(0, end) : "";
}

type NamedWorkspaces = readonly { slug: string; name: string }[];

/** The last name in a path, or the workspace's name for its own folder, which is named "workspace-files" in each of them. */
export function shownName(path: string, workspaces: NamedWorkspaces): string {
  const name = baseName(path);
  const owner = name === "workspace-files" && workspaces.find(({ slug }) => slug === ownerSlug(path));
  return owner ? owner.name : name;
}

/**
 * The folder that is shown before a file's name, such as "src/ui/". It is relative to the first base that contains it.
 * If none does, only the name of the file's own folder is shown.
 */
export function shownFolder(path: string, bases: readonly string[], workspaces: NamedWorkspaces): string {
  const folder = parentDirectory(path);
  const base = bases.find((root) => isSameOrInside(root, folder));
  const shown = base
    ? normalizePathForCompare(folder).slice(normalizePathForCompare(base).length + 1)
    : isRootedPath(path)
      ? shownName(folder, workspaces)
      : folder.replace(/^\.(?:\/|$)/, "");
  return shown && `${shown}/`;
}

export function normalizePathForCompare(path: string, caseInsensitive = false): string {
  const normalized = path
    .replaceAll("\\", "/")
    .replace(/\/{2,}/g, "/")
    .replace(/\/$/, "");
  return caseInsensitive ? normalized.toLowerCase() : normalized;
}

export function pathsEqual(a: string, b: string, caseInsensitive = false): boolean {
  return normalizePathForCompare(a, caseInsensitive) === normalizePathForCompare(b, caseInsensitive);
}

/** Returns false for an empty root. */
export function isSameOrInside(root: string, path: string, caseInsensitive = false): boolean {
  if (!root) return false;
  const [outer, inner] = [root, path].map((value) => normalizePathForCompare(value, caseInsensitive));
  return inner === outer || inner!.startsWith(`${outer}/`);
}

/** Joins a relative path to the folder, with the folder's own kind of slashes. */
export function toAbsolutePath(folder: string | undefined, path: string): string {
  if (!folder || isRootedPath(path)) return path;
  const hasBackslashes = folder.includes("\\") && !folder.includes("/");
  const joined = `/${path}`;
  return folder.replace(/[/\\]+$/, "") + (hasBackslashes ? joined.replaceAll("/", "\\") : joined);
}

/** The session's own folder is named by its id, and moves along with the session. Empty for files elsewhere. */
export const placeInOwnFolder = (path: string, sessionId: string): string =>
  path.replaceAll("\\", "/").split(`/${sessionId}/`)[1] ?? "";

/** Joins a relative path to the base, with forward slashes and without "./". */
export function resolveAgainstBasePath(path: string, base?: string): string {
  if (!base) return path;
  const full = isRootedPath(path) ? path : `${base}/${path}`;
  const joined = full
    .replaceAll("\\", "/")
    .replace(/\/(?:\.\/)+/g, "/")
    .replace(/\/{2,}/g, "/");
  // Two slashes at the beginning name another computer.
  return full.startsWith("\\\\") ? `/${joined}` : joined;
}

/** The extension in lower case, without the dot. For a name without a dot, this is the whole name. */
export function getPathExtension(path: string): string {
  return path
    .slice(Math.max(path.lastIndexOf("/"), path.lastIndexOf("\\")) + 1)
    .replace(/^.*\./, "")
    .toLowerCase();
}

const IMAGE_TYPES: Record<string, string> = {
  png: "image/png",
  jpg: "image/jpeg",
  jpeg: "image/jpeg",
  gif: "image/gif",
  webp: "image/webp",
  svg: "image/svg+xml",
  bmp: "image/bmp",
  ico: "image/ico",
};

export function getMimeTypeForFileName(name: string): string {
  const extension = name.includes(".") ? getPathExtension(name) : "";
  return (Object.hasOwn(IMAGE_TYPES, extension) && IMAGE_TYPES[extension]) || "application/octet-stream";
}

/** Returns the texts in their order, each one once. Everything that isn't a text, or is empty, is left out. */
export function uniqueNonEmptyStrings(values: readonly unknown[]): string[] {
  return [...new Set(values.filter((value): value is string => typeof value === "string" && value !== ""))];
}
