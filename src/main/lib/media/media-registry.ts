// The pictures and videos of a session, with their paths on this machine and the media service's copies. The core and
// the agent processes write these files, but never at the same time.
import { hash } from "node:crypto";
import { existsSync, mkdirSync, readFileSync } from "node:fs";
import { basename, dirname, join, relative } from "node:path";
import { DatabaseSync } from "node:sqlite";
import type { SessionMediaEntry } from "@velmora/shared/types/files.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { parseJson } from "@velmora/shared/utils/parse-json.ts";
import { fsErrorCode, renameWhenFree } from "../../../host/busy-files.ts";
import { getAgentDataDir } from "../storage/config-paths.ts";
import { isPathWithinRoot, resolveGuardedRealPath } from "../storage/real-path.ts";
import { writeTextFileAtomic } from "../storage/safe-file.ts";
import { LEFT, removeLeftCopiesSoon } from "./left-copies.ts";
import type { Fingerprint, RemoteMediaAsset } from "./media-service.ts";

/** In the agent data folder. */
export const MEDIA_FOLDER = "media-assets";

const LOCK_TIMEOUT_MS = 10_000;

export interface RegistryPlace {
  /** In a chat, the conversation's id. */
  sessionId: string;
  /** The agent data folder, for processes that don't know it. */
  dataDir?: string;
}

/** Oldest first. */
export function listSessionMedia(sessionId: string, dataDir?: string): SessionMediaEntry[] {
  const file = registryPath(sessionId, dataDir);
  const entries = readRegistry(file) ?? alone(file, () => readRegistry(file) ?? setAside(file));
  return entries.map((entry) => ({ ...entry, localAvailable: existsSync(entry.localPath) }));
}

/** Stores the service's copy of a file, or why there is none. */
export function remember(
  { sessionId, dataDir }: RegistryPlace,
  localPath: string,
  mediaType: string,
  { sha256, size }: Fingerprint,
  outcome: RemoteMediaAsset | { error: string },
): void {
  const entry: SessionMediaEntry = {
    sha256,
    localPath,
    filename: basename(localPath),
    mediaType,
    size,
    ...("error" in outcome ? { error: outcome.error } : { assetId: outcome.id, expiresAt: outcome.expires_at }),
    localAvailable: true,
  };
  const file = registryPath(sessionId, dataDir);
  alone(file, () => {
    const entries = readRegistry(file) ?? setAside(file);
    const known = entries.findIndex((other) => other.sha256 === sha256);
    // Once the file has changed, its picture is only in a copy, which is named by its hash.
    if (known >= 0 && entry.filename.startsWith(sha256)) entry.filename = entries[known]!.filename;
    entries.splice(known < 0 ? entries.length : known, 1, entry);
    writeTextFileAtomic(file, JSON.stringify(entries));
  });
}

/** Changes the paths after the session's own folder was moved. */
export function moveSessionMedia(sessionId: string, source: string, target: string): void {
  const file = registryPath(sessionId);
  if (!existsSync(file)) return;
  // Attached files are stored with their real paths, so both forms of the folder are replaced.
  const roots = [source, resolveGuardedRealPath(source)];
  const follow = (entry: SessionMediaEntry) => {
    const root = roots.find((folder) => isPathWithinRoot(entry.localPath, folder));
    return root ? { ...entry, localPath: join(target, relative(root, entry.localPath)) } : entry;
  };
  alone(file, () => {
    const entries = readRegistry(file);
    if (entries) writeTextFileAtomic(file, JSON.stringify(entries.map(follow)));
  });
}

/** Forgets the files of a deleted session. The copies that were made of them for it alone are removed soon. */
export function forgetMedia(file: string): void {
  if (!existsSync(file)) return;
  renameWhenFree(file, file + LEFT);
  removeLeftCopiesSoon(dirname(file));
}

export function registryPath(sessionId: string, dataDir = getAgentDataDir()): string {
  return join(dataDir, MEDIA_FOLDER, `${hash("sha256", sessionId)}.json`);
}

/** Undefined if the file is damaged. Throws if it can't be opened, since it must not be overwritten then. */
function readRegistry(file: string): SessionMediaEntry[] | undefined {
  let text: string;
  try {
    text = readFileSync(file, "utf8");
  } catch (error) {
    if (fsErrorCode(error) === "ENOENT") return [];
    throw error;
  }
  const entries = parseJson(text);
  return Array.isArray(entries) && entries.every(isEntry) ? entries : undefined;
}

function isEntry(value: unknown): value is SessionMediaEntry {
  return (
    isRecord(value) &&
    ["sha256", "localPath", "filename", "mediaType"].every((field) => typeof value[field] === "string") &&
    typeof value.size === "number"
  );
}

function setAside(file: string): SessionMediaEntry[] {
  const aside = `${file}.corrupt-${Date.now()}`;
  renameWhenFree(file, aside);
  console.warn(`[会话素材] 损坏的素材记录已保留为: ${aside}`);
  return [];
}

/** Runs `work` with a lock. If a process dies, the system releases its lock. */
function alone<Result>(file: string, work: () => Result): Result {
  const folder = join(file, "..");
  mkdirSync(folder, { recursive: true });
  const lock = new DatabaseSync(join(folder, "registry.lock"), { timeout: LOCK_TIMEOUT_MS });
  try {
    lock.exec("BEGIN IMMEDIATE");
    return work();
  } finally {
    lock.close();
  }
}
