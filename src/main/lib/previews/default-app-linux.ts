// Finds the default application on desktops that follow freedesktop.org. Its desktop entry contains the name and the
// icon.
import { existsSync } from "node:fs";
import { glob, readFile } from "node:fs/promises";
import { basename, isAbsolute, join } from "node:path";
import { type AskedSystem, ask, type FoundApp } from "./ask-system.ts";

const ICON_SIZE = 64;

export async function findLinuxApp(system: AskedSystem, file: string): Promise<FoundApp | null> {
  const dataFolders = [join(system.homeFolder, ".local/share"), "/usr/share", "/usr/local/share"];
  const type = await ask(system, "xdg-mime", ["query", "filetype", file]);
  const entryName = type && (await ask(system, "xdg-mime", ["query", "default", type]));
  const entryFile = entryName && dataFolders.map((folder) => join(folder, "applications", entryName)).find(existsSync);
  if (!entryFile) return null;
  const entry = await readFile(entryFile, "utf8");
  const read = (key: string) => new RegExp(`^${key}=(.*)$`, "m").exec(entry)?.[1]?.trim() ?? "";
  const appPath = read("Exec").split(/\s/)[0]!;
  return {
    name: read("Name") || basename(appPath),
    appPath,
    async readIcon() {
      const icon = await findIcon(read("Icon"), dataFolders, system.homeFolder);
      if (!icon) return undefined;
      const { default: sharp } = await import("sharp");
      return sharp(icon).resize(ICON_SIZE, ICON_SIZE, { fit: "inside" }).png().toBuffer();
    },
  };
}

async function findIcon(name: string, dataFolders: string[], homeFolder: string): Promise<string | undefined> {
  if (!name || isAbsolute(name)) return name;
  const folders: string[] = [];
  for (const cwd of [join(homeFolder, ".icons"), ...dataFolders.map((folder) => join(folder, "icons"))]) {
    // In some themes the folder of the size comes first, in others that of the kind.
    const found: string[] = [];
    for await (const folder of glob(["*/*/{apps,legacy}", "*/apps/*"], { cwd })) found.push(folder);
    folders.push(...found.sort((a, b) => rank(a) - rank(b)).map((folder) => join(cwd, folder)));
  }
  const base = name.replace(/\.(?:png|svg|xpm)$/, "");
  return [...folders, ...dataFolders.map((folder) => join(folder, "pixmaps"))]
    .flatMap((folder) => [join(folder, `${base}.png`), join(folder, `${base}.svg`)])
    .find(existsSync);
}

/**
 * Applications put their icons in "hicolor", so that comes first. Within a theme, the size that is closest comes first.
 */
function rank(folder: string): number {
  const size = Number(/[/\\](\d+)/.exec(folder)?.[1] ?? ICON_SIZE);
  return (folder.startsWith("hicolor") ? 0 : 10_000) + (size < ICON_SIZE ? 2000 - size : size);
}
