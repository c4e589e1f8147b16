// The state of a file tree: the listed folders, which of them are open, and the selection. It is provided as a flat
// list of rows.
import type { DirectoryEntry } from "@velmora/shared/types/files.ts";
import { getIpcErrorMessage } from "../../rules/errors.ts";
import type { FileDragEntry } from "../../rules/file-drag.ts";
import { baseName, isSameOrInside } from "../../rules/paths.ts";
import { dedupeByPath, getAncestorDirectories, sortDirectoryEntries } from "./tree-paths.ts";

export interface FileTreeRoot {
  path: string;
  scope: FileDragEntry["scope"];
  /** Whether the root itself is a row. Otherwise its content is shown at the top level. */
  showSelf?: boolean;
  isDirectory?: boolean;
  /** Shown instead of the last name of the path. */
  name?: string;
}

export interface FileTreeEntry extends FileDragEntry {
  rootPath: string;
  /** Whether this root was deleted or moved by another program. */
  isGone?: boolean;
}

export interface TreeRow {
  /** A path can be shown twice, below two roots. */
  key: string;
  index: number;
  depth: number;
  parent?: TreeRow;
  entry: FileTreeEntry;
  isOpen: boolean;
  hasFailed: boolean;
  /** Whether the row isn't an entry, but the note that the folder `entry` is empty. */
  isEmptyMark?: boolean;
}

export interface TreeView {
  rows: TreeRow[];
  /** Only visible entries, in the order in which they were selected. */
  selection: string[];
  error: string;
  /** Whether the roots were read, and hold nothing to show. */
  isEmpty: boolean;
}

export interface TreeSource {
  roots: readonly FileTreeRoot[];
  list(path: string): Promise<DirectoryEntry[]>;
  /** Asked for roots that are rows. */
  exists(path: string): Promise<boolean>;
  filterEntry?(entry: FileTreeEntry): boolean;
}

interface Folder {
  isOpen: boolean;
  children?: FileTreeEntry[];
  hasFailed?: boolean;
  /** Whether files have changed while the folder was closed, so that it has to be listed again. */
  isStale?: boolean;
  /** The number of the latest listing. Responses to older ones are ignored. */
  listing: number;
}

/** An empty folder is listed again after this time, because the agent may have just created it and be adding files. */
const SECOND_LOOK_MS = 800;

export const keyOf = ({ rootPath, path }: { rootPath: string; path: string }) => `${rootPath}\0${path}`;

export class TreeModel {
  #source: TreeSource = { roots: [], list: async () => [], exists: async () => true };
  #top: FileTreeEntry[] = [];
  #listings = 0;
  #reloading: Promise<void> = Promise.resolve();
  #isReloadWaiting = false;
  #view: TreeView = { rows: [], selection: [], error: "", isEmpty: false };
  readonly #folders = new Map<string, Folder>();
  readonly #listeners = new Set<() => void>();

  readonly getView = (): TreeView => this.#view;
  readonly subscribe = (listener: () => void) => {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  };

  /** Files change constantly while an agent is working, so at most one reload is running and one is waiting. */
  reload(source = this.#source): Promise<void> {
    this.#source = { ...source, roots: dedupeByPath(source.roots.filter(({ path }) => path)) };
    if (this.#isReloadWaiting) return this.#reloading;
    this.#isReloadWaiting = true;
    this.#reloading = this.#reloading.then(async () => {
      this.#isReloadWaiting = false;
      for (const folder of this.#folders.values()) folder.isStale = true;
      const open = this.#view.rows.filter((row) => row.isOpen);
      await Promise.all([this.#listTop(), ...open.map(({ entry }) => this.#list(entry, "刷新子目录失败"))]);
      this.#layOut();
    });
    return this.#reloading;
  }

  select(selection: string[]): void {
    this.#show({ selection });
  }

  async setOpen(entry: FileTreeEntry, isOpen: boolean): Promise<void> {
    const folder = this.#folder(entry);
    const isFirst = !folder.children;
    folder.isOpen = isOpen;
    this.#layOut();
    if (!isOpen) return;
    await this.#listIfNeeded(entry, "加载子目录失败");
    // Open folders inside this one weren't reloaded while it was closed.
    const inner = this.#view.rows.filter((row) => row.isOpen && isSameOrInside(entry.path, row.entry.path));
    await Promise.all(inner.map((row) => this.#listIfNeeded(row.entry, "刷新子目录失败")));
    if (isFirst && folder.children?.length === 0) {
      setTimeout(() => this.#list(entry, "加载子目录失败").then(() => this.#layOut()), SECOND_LOOK_MS);
    }
  }

  /** Opens all folders above a path, and returns its row. Returns undefined if the path isn't in this tree. */
  async reveal(path: string, isWanted: () => boolean): Promise<TreeRow | undefined> {
    await this.#reloading;
    const roots = this.#source.roots.filter((root) => isSameOrInside(root.path, path));
    const rootPath = roots.toSorted((a, b) => b.path.length - a.path.length)[0]?.path;
    if (!rootPath) return undefined;
    const find = (wanted: string) => this.#view.rows.find(({ key }) => key === keyOf({ rootPath, path: wanted }));
    for (const step of [rootPath, ...getAncestorDirectories(rootPath, path), path]) {
      const entry = find(step)?.entry;
      if (!isWanted()) return undefined;
      if (!entry?.isDirectory) continue;
      this.#folder(entry).isOpen = true;
      await this.#listIfNeeded(entry, "reveal 加载子目录失败");
    }
    return isWanted() ? find(path) : undefined;
  }

  async #listTop(): Promise<void> {
    const { roots, list, exists, filterEntry = () => true } = this.#source;
    const rowsOf = async ({
      path,
      scope,
      showSelf,
      isDirectory = true,
      name = baseName(path) || path,
    }: FileTreeRoot) => {
      const entries = showSelf ? [{ path, name, isDirectory, isGone: !(await exists(path)) }] : await list(path);
      return entries.map((entry) => ({ ...entry, scope, rootPath: path }));
    };
    try {
      this.#top = sortDirectoryEntries((await Promise.all(roots.map(rowsOf))).flat().filter(filterEntry));
      this.#view = { ...this.#view, error: "" };
    } catch (error) {
      this.#top = [];
      this.#view = { ...this.#view, error: getIpcErrorMessage(error, "加载失败") };
    }
  }

  async #listIfNeeded(entry: FileTreeEntry, failure: string): Promise<void> {
    const { children, isStale } = this.#folder(entry);
    if (!children || isStale) await this.#list(entry, failure);
    this.#layOut();
  }

  async #list(entry: FileTreeEntry, failure: string): Promise<void> {
    const { path, scope, rootPath } = entry;
    const folder = this.#folder(entry);
    const listing = ++this.#listings;
    folder.isStale = false;
    try {
      const children = (await this.#source.list(path)).map((child) => ({ ...child, scope, rootPath }));
      if (listing > folder.listing) Object.assign(folder, { children, listing, hasFailed: false });
    } catch (error) {
      console.error(`[FileTreeItem] ${failure}:`, error);
      // Closes the folder, so that the next click tries again.
      if (!folder.children) Object.assign(folder, { isOpen: false, hasFailed: true });
    }
  }

  #folder(entry: FileTreeEntry): Folder {
    const key = keyOf(entry);
    if (!this.#folders.has(key)) this.#folders.set(key, { isOpen: false, listing: 0 });
    return this.#folders.get(key)!;
  }

  #layOut(): void {
    const rows: TreeRow[] = [];
    const add = (entries: FileTreeEntry[], depth: number, parent?: TreeRow) => {
      for (const entry of entries) {
        const key = keyOf(entry);
        const { isOpen = false, hasFailed = false, children } = (entry.isDirectory && this.#folders.get(key)) || {};
        const row = { key, index: rows.length, depth, parent, entry, isOpen: isOpen && !entry.isGone, hasFailed };
        rows.push(row);
        if (!row.isOpen || !children) continue;
        const mark = { key: `${key}\0`, index: rows.length, depth: depth + 1, parent: row, isOpen: false };
        if (children.length === 0) rows.push({ ...row, ...mark, isEmptyMark: true });
        add(children, depth + 1, row);
      }
    };
    add(this.#top, 0);
    const selection = this.#view.selection.filter((path) => rows.some(({ entry }) => entry.path === path));
    const isEmpty = this.#source.roots.length > 0 && rows.length === 0 && !this.#view.error;
    this.#show({ rows, selection, isEmpty });
  }

  #show(changes: Partial<TreeView>): void {
    this.#view = { ...this.#view, ...changes };
    for (const listener of this.#listeners) listener();
  }
}

/** Removes paths that are inside another path of the list, because they are moved or deleted together with it. */
export function outermostPaths(paths: string[]): string[] {
  return paths.filter((path) => !paths.some((other) => other !== path && isSameOrInside(other, path)));
}
