/** What files of one kind have in common: their extension with its dot, in lower case. A file without one has only its path. */
export function getFileExtension(path: string): string {
  return /[^/\\](\.[^./\\]*)$/.exec(path)?.[1]?.toLowerCase() ?? path;
}
