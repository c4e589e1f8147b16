/** The form in which two paths are compared. Links and letter case are the caller's business; "/" becomes empty. */
export function normalizePathForCompare(path: string): string {
  return path.replaceAll("\\", "/").replace(/\/+$/, "");
}

/** Two slashes name another computer. On Windows, only looking at such a path makes this computer sign in there. */
export const isNetworkPath = (path: string): boolean => /^[/\\]{2}/.test(path);
