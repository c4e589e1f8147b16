// Gives pages and managed browsers access to local files for some time. An address contains a random token instead of
// the path of the file or folder. Without the token there is no access.
import { randomUUID } from "node:crypto";
import { realpathSync, statSync } from "node:fs";
import { realpath, stat } from "node:fs/promises";
import { join, sep } from "node:path";
import type { FileAnswer } from "../../../host/host.ts";

const SCHEME = "velmora-file://";
const ENTRY_TTL_MS = 3_600_000;
const MAX_ENTRIES = 500;

interface Registration {
  /** The real path, without links. */
  root: string;
  isDirectory: boolean;
  createdAt: number;
}

/** By token, oldest first. */
const registeredEntries = new Map<string, Registration>();

export function registerVelmoraFilePath(path: string): string {
  return registerEntry(path, false);
}

export function registerVelmoraDirectoryPath(path: string): string {
  return registerEntry(path, true);
}

function registerEntry(path: string, isDirectory: boolean): string {
  pruneEntries();
  let root: string;
  try {
    root = realpathSync(path);
  } catch (cause) {
    throw new Error(`文件不存在: ${path}`, { cause });
  }
  const info = statSync(root);
  if (isDirectory && !info.isDirectory()) throw new Error(`不是目录: ${path}`);
  if (!isDirectory && !info.isFile()) throw new Error(`不是文件: ${path}`);
  // A folder keeps its address, and with it what its pages have stored in the browser.
  const token = (isDirectory && findFolder(root)) || randomUUID();
  registeredEntries.delete(token);
  registeredEntries.set(token, { root, isDirectory, createdAt: Date.now() });
  return SCHEME + token;
}

function findFolder(root: string): string | undefined {
  return [...registeredEntries].find(([, entry]) => entry.isDirectory && entry.root === root)?.[0];
}

function pruneEntries(): void {
  for (const [token, { createdAt }] of registeredEntries) {
    const isOld = Date.now() - createdAt > ENTRY_TTL_MS;
    if (isOld || registeredEntries.size > MAX_ENTRIES) registeredEntries.delete(token);
  }
}

const NOT_FOUND: FileAnswer = { status: 404, message: "Not Found" };
const FORBIDDEN: FileAnswer = { status: 403, message: "Forbidden" };

/** `address` must be as it was sent. Its path is checked after links are resolved. */
export async function handleVelmoraFileRequest(address: string): Promise<FileAnswer> {
  const [, token, path = ""] = /^velmora-file:\/\/([^/?#]+)(\/[^?#]*)?/i.exec(address) ?? [];
  if (!token) return { status: 400, message: "Bad Request" };
  const entry = registeredEntries.get(token.toLowerCase());
  if (!entry) return NOT_FOUND;
  if (!entry.isDirectory) return path === "" || path === "/" ? { status: 200, file: entry.root } : NOT_FOUND;
  try {
    const file = await realpath(join(entry.root, decodeURIComponent(path)));
    if (file !== entry.root && !file.startsWith(entry.root.replace(/[/\\]$/, "") + sep)) return FORBIDDEN;
    return (await stat(file)).isFile() ? { status: 200, file } : NOT_FOUND;
  } catch {
    return NOT_FOUND;
  }
}
