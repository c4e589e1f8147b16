// Checks ids and slugs from pages, imported files and tools before they become names of folders and files. Each must be
// a single name, so that it can't lead out of its folder.

export function isFolderName(name: unknown): name is string {
  return typeof name === "string" && name !== "" && name !== "." && name !== ".." && !/[/\\\0]/.test(name);
}

const WINDOWS_RESERVED_NAME = /^(?:con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i;
const NO_WINDOWS_NAME = /[<>:"|?*\x00-\x1f]|[. ]$/;

export function isWindowsName(name: string): boolean {
  return !NO_WINDOWS_NAME.test(name) && !WINDOWS_RESERVED_NAME.test(name);
}

/** The name of a folder that comes from elsewhere, changed where it isn't possible on every system. */
export function toPortableName(name: string): string {
  return name
    .replace(/[<>:"|?*\x00-\x1f\x7f]+/g, "-")
    .replace(/[. ]+$/, "-")
    .replace(WINDOWS_RESERVED_NAME, "$&-");
}

export function requireFolderName(name: unknown): string {
  if (isFolderName(name)) return name;
  throw new Error(`名称不合法: ${typeof name === "string" ? name : typeof name}`);
}
