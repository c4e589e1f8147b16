/** Cuts a long path at its start, since its end names the file. */
export function pathEnd(path: string, length: number): string {
  return path.length > length ? `…${path.slice(1 - length).toWellFormed()}` : path;
}
