// Ids and slugs that come from pages, imported files or tools become folder and file names. Each must be one name, so that
// it can't lead out of the folder that it is joined to.

export function isFolderName(name: unknown): name is string {
  return typeof name === "string" && name !== "" && name !== "." && name !== ".." && !/[/\\\0]/.test(name);
}

export function requireFolderName(name: unknown): string {
  if (isFolderName(name)) return name;
  throw new Error(`名称不合法: ${typeof name === "string" ? name : typeof name}`);
}
