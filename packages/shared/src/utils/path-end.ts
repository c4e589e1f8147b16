import { tailOf } from "./cut-text.ts";

/** Cuts a long path at its start, since its end names the file. */
export function pathEnd(path: string, length: number): string {
  return path.length > length ? `…${tailOf(path, length - 1)}` : path;
}
