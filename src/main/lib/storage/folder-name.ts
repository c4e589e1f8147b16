// Checks ids and slugs from pages, imported files and tools before they become names of folders and files. Each must be
// a single name, so that it can't lead out of its folder.

export function isFolderName(name: unknown): name is string {
  return typeof name === "string" && name !== "" && name !== "." && name !== ".." && !/[/\\\0]/.test(name);
}

export function requireFolderName(name: unknown): string {
  if (isFolderName(name)) return name;
  throw new Error(`名称不合法: ${typeof name === "string" ? name : typeof name}`);
}
