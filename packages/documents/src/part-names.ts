/** By which a part of an Office file is found. Names don't depend on case, and may write Chinese letters as "%E8%A1%A8". */
export function partKey(name: string): string {
  try {
    return decodeURI(name).toLowerCase();
  } catch {
    return name.toLowerCase();
  }
}
