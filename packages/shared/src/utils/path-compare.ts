/** The form in which two paths are compared. Links and letter case are the caller's business; "/" becomes empty. */
export function normalizePathForCompare(path: string): string {
  return path.replaceAll("\\", "/").replace(/\/+$/, "");
}
