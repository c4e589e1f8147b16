import { posix } from "node:path";

/**
 * Returns the key by which a part of an Office file is found. The same name can be written in another case, or with
 * "%E8%A1%A8" for a Chinese character.
 */
export function partKey(name: string): string {
  try {
    return decodeURI(name).toLowerCase();
  } catch {
    return name.toLowerCase();
  }
}

/** Returns the name of the part that says to which others this one refers. With "", it is that of the whole file. */
export const relationsPart = (part: string) => posix.join(posix.dirname(part), "_rels", `${posix.basename(part)}.rels`);

/** Returns the name of the part to which another one refers. */
export const targetOf = (part: string, target: string) =>
  target.startsWith("/") ? target.slice(1) : posix.join(posix.dirname(part), target);
