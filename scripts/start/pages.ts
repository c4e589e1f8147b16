// Sees to it that the pages are built from their present sources.
import { readdir, readFile, stat } from "node:fs/promises";
import { join } from "node:path";

const SOURCES = ["pages", "packages", "src/main/page-bridge", "vite.config.ts", "package-lock.json"];

export const BUILT_PAGES = "dist/pages";
/** Holds the time at which the build began. */
export const BUILD_MARKER = ".built-from";

export async function preparePages(root: string): Promise<void> {
  if (await pagesAreBuilt(root)) return;
  // Loading the builder takes longer than everything else that a start does here.
  const { buildPages } = await import("./build-pages.ts");
  await buildPages(root);
}

async function pagesAreBuilt(root: string): Promise<boolean> {
  const begun = Number(await readFile(join(root, BUILT_PAGES, BUILD_MARKER), "utf8").catch(() => 0));
  const newest = await Promise.all(SOURCES.map((path) => newestChange(join(root, path))));
  return begun > Math.max(...newest);
}

/** Folders count too: their time tells of files that were added or removed. */
async function newestChange(path: string): Promise<number> {
  const info = await stat(path).catch(() => null);
  if (!info) return 0;
  if (!info.isDirectory()) return info.mtimeMs;
  const entries = (await readdir(path)).filter((name) => name !== "node_modules" && name !== "dist");
  const changes = await Promise.all(entries.map((name) => newestChange(join(path, name))));
  return Math.max(info.mtimeMs, ...changes);
}
