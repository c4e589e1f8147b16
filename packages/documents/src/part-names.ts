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
