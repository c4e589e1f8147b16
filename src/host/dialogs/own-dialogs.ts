// The program's own dialogs, which are shown above one of its pages: questions, and the choice of files if the system
// has no dialog for that.
import { existsSync } from "node:fs";
import { readdir, stat } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, extname, join, resolve } from "node:path";
import type { FileFilter, OpenDialogOptions } from "../host.ts";
import type { DialogAnswer, DialogView } from "./dialog-view.ts";
import type { SaveDialogOptions } from "./system-dialogs.ts";

export type ShowView = (view: DialogView) => Promise<DialogAnswer>;

export async function chooseInPage(show: ShowView, options: OpenDialogOptions): Promise<string[]> {
  const { title, defaultPath, filters = [], folders, multiple } = options;
  const answer = await browse(show, {
    title: title ?? (folders ? "选择文件夹" : "选择文件"),
    folder: defaultPath ?? homedir(),
    choose: folders ? "folders" : "files",
    name: "",
    filters,
  });
  if (!answer) return [];
  // If no folder is selected in the list, the open folder itself is chosen.
  const names = folders && answer.names.length === 0 ? ["."] : answer.names;
  return names.slice(0, multiple ? undefined : 1).map((name) => join(answer.folder, name));
}

export async function saveInPage(show: ShowView, options: SaveDialogOptions): Promise<string | null> {
  const { title = "保存文件", defaultPath = "", filters = [] } = options;
  let folder = dirname(resolve(homedir(), defaultPath || "x"));
  let name = basename(defaultPath);
  for (;;) {
    const answer = await browse(show, { title, folder, choose: "save", name, filters });
    if (!answer) return null;
    folder = answer.folder;
    name = answer.names[0] ?? "";
    const file = resolve(folder, name);
    if (name && (!existsSync(file) || (await mayReplace(show, name)))) return file;
  }
}

async function mayReplace(show: ShowView, name: string): Promise<boolean> {
  const answer = await show({
    kind: "question",
    title: "替换文件",
    message: `“${name}”已经存在，要替换它吗？`,
    detail: "",
    buttons: ["取消", "替换"],
  });
  return answer !== null && "button" in answer && answer.button === 1;
}

interface BrowseOptions {
  title: string;
  folder: string;
  choose: "files" | "folders" | "save";
  name: string;
  filters: FileFilter[];
}

/** Shows the folders that the person opens, until something is chosen. */
async function browse(
  show: ShowView,
  { filters, ...view }: BrowseOptions,
): Promise<{ folder: string; names: string[] } | null> {
  for (let folder = await nearestFolder(view.folder); ; ) {
    const entries = await listFolder(folder, view.choose === "folders", filters);
    const answer = await show({ kind: "browse", ...view, folder, entries });
    if (answer && "enter" in answer) folder = await nearestFolder(resolve(folder, answer.enter));
    else if (answer && "choose" in answer && answer.typed !== undefined) {
      const path = resolve(folder, answer.typed);
      const typed = await stat(path).catch(() => null);
      if (view.choose === "files" && typed?.isFile()) return { folder: dirname(path), names: [basename(path)] };
      if (view.choose === "folders" && typed?.isDirectory()) return { folder: path, names: [] };
      if (view.choose === "save" && typed?.isDirectory()) return { folder: path, names: answer.choose };
      // The typed path doesn't exist. The dialog shows the nearest folder that does, instead of choosing something
      // else.
      folder = await nearestFolder(path);
    } else if (answer && "choose" in answer) {
      const [first] = answer.choose;
      const marked = entries.find((entry) => entry.name === first);
      if (view.choose === "files" && marked?.folder) folder = join(folder, marked.name);
      else if (first !== undefined || view.choose === "folders") return { folder, names: answer.choose };
    } else return null;
  }
}

async function nearestFolder(path: string): Promise<string> {
  const info = await stat(path).catch(() => null);
  return info?.isDirectory() || dirname(path) === path ? path : nearestFolder(dirname(path));
}

async function listFolder(folder: string, onlyFolders: boolean, filters: FileFilter[]) {
  const types = filters.flatMap(({ extensions }) => extensions.map((type) => type.toLowerCase()));
  const isWanted = (name: string): boolean =>
    types.length === 0 || types.includes("*") || types.includes(extname(name).slice(1).toLowerCase());
  const all = await readdir(folder, { withFileTypes: true }).catch(() => []);
  // Word marks an open document with a file that begins with "~$".
  const found = all.filter(({ name }) => name[0] !== "." && !name.startsWith("~$"));
  const entries = await Promise.all(
    found.map(async (entry) => {
      // Only links need a `stat`, which would be slow for a folder with thousands of files.
      const info = entry.isSymbolicLink() ? await stat(join(folder, entry.name)).catch(() => null) : entry;
      return { name: entry.name, folder: info?.isDirectory() ?? false };
    }),
  );
  const { compare } = new Intl.Collator(undefined, { numeric: true });
  return entries
    .filter((entry) => entry.folder || (!onlyFolders && isWanted(entry.name)))
    .sort((a, b) => Number(b.folder) - Number(a.folder) || compare(a.name, b.name));
}
