// Finds what deleted sessions have left behind. Both the measurement and the clean-up use this, so they always agree.
import type { Dirent } from "node:fs";
import { basename, join } from "node:path";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { StorageCategoryKey } from "@velmora/shared/types/storage.ts";
import type { SessionIndex } from "../sessions/session-store.ts";
import {
  getAgentSessionsDir,
  getAgentSessionsIndexPath,
  getAgentWorkspacesDir,
  getAgentWorkspacesIndexPath,
  getSdkConfigDir,
} from "../storage/config-paths.ts";
import { listEntries, statusOf } from "../storage/folder-trees.ts";
import { findSetAsideCopy } from "../storage/safe-file.ts";
import { readWorkspacesForChange } from "../workspaces/workspace-index.ts";
import { getDirSize, listQuietly, pathOf, type Size, sizeOfEntries } from "./storage-sizes.ts";

/** Folders that don't belong to a session. Those that begin with a dot don't either. */
const WORKSPACE_METADATA_DIRS = new Set([
  "workspace-files",
  "skills",
  "skills-inactive",
  "skills-migrated",
  "skill-migration-backups",
]);
/** Plans and notes stay when the rest of a session's folder is removed. */
const PRESERVED_ORPHAN_SESSION_DIRS = [".context"];

/** The names that the agent loop gives its files: the time, and its own id. Its error log is in the same folder. */
const LOOP_SESSION_FILE = /^\d{4}-\d\d-\d\dT.*_.+\.jsonl$/;
/** Younger files are left alone, since a first run writes its files before the index contains it. */
const YOUNG_MS = 60 * 60 * 1000;

export type SessionRecords = Pick<SessionIndex, "readAgentSessionIndex">;

/** Everything that the indexes contain at one moment. */
export interface Owners {
  sessions: readonly AgentSessionMeta[];
  sessionIds: ReadonlySet<string>;
  loopIds: ReadonlySet<string>;
  loopFiles: ReadonlySet<string>;
  slugs: ReadonlySet<string>;
}

export interface Orphan extends Size {
  kind: "file" | "directory";
  path: string;
  /** Call it again just before removing the orphan. */
  isOwned(owners: Owners): boolean;
  /** If the folder is only emptied: the entries that stay in it. */
  keeps?: readonly string[];
  /** Whether to remove the folder that contains it, if that is empty afterwards. */
  takesFolderAlong?: boolean;
}

export interface OrphanSearch {
  /** The error if the folder can't be listed. */
  failure: string;
  find(owners: Owners): AsyncGenerator<Orphan>;
}

export const ORPHAN_SEARCHES: Partial<Record<StorageCategoryKey, readonly OrphanSearch[]>> = {
  "agent-sessions": [{ failure: "清理孤儿会话文件失败", find: findTranscripts }],
  "sdk-config": [
    { failure: "清理孤儿 SDK projects 失败", find: findRetiredTranscripts },
    { failure: "清理孤儿 file-history 失败", find: findFileHistories },
    { failure: "清理孤儿 SDK sessions 失败", find: findLoopRecords },
  ],
  workspaces: [{ failure: "清理孤儿项目配置目录失败", find: findSessionFolders }],
};

// --- Owners ----------------------------------------------------------------------------------------------------------

export class DamagedIndexError extends Error {
  constructor(path: string, cause?: unknown) {
    super(`工作或项目索引已损坏，已跳过清理：${path}`, { cause });
  }
}

/**
 * Throws a `DamagedIndexError` if an index is damaged. It would be read as empty, and everything would seem to be an
 * orphan.
 */
export function readOwners(store: SessionRecords): Owners {
  const sessions = readSoundIndex(getAgentSessionsIndexPath(), () => store.readAgentSessionIndex().sessions);
  const workspaces = readSoundIndex(getAgentWorkspacesIndexPath(), readWorkspacesForChange);
  const present = (names: (string | undefined)[]) => new Set(names.filter((name) => name) as string[]);
  return {
    sessions,
    sessionIds: new Set(sessions.map(({ id }) => id)),
    loopIds: present(sessions.flatMap((session) => [session.sdkSessionId, session.forkSourceSdkSessionId])),
    loopFiles: present(sessions.map(({ piSessionFile }) => piSessionFile && basename(piSessionFile))),
    slugs: new Set(workspaces.map(({ slug }) => slug)),
  };
}

function readSoundIndex<Stored>(path: string, read: () => Stored[]): Stored[] {
  let records: Stored[];
  try {
    records = read();
  } catch (cause) {
    throw new DamagedIndexError(path, cause);
  }
  const damaged = findSetAsideCopy(path);
  if (damaged) throw new DamagedIndexError(damaged);
  return records;
}

// --- Places ----------------------------------------------------------------------------------------------------------

export const isTranscript = (entry: Dirent) => entry.isFile() && entry.name.endsWith(".jsonl");
export const isFolder = (entry: Dirent) => entry.isDirectory();

const idOf = (transcript: string) => basename(transcript, ".jsonl");

async function* findTranscripts(owners: Owners): AsyncGenerator<Orphan> {
  const entries = (await listEntries(getAgentSessionsDir())).filter(isTranscript);
  yield* unowned(entries, owners, (name, { sessionIds }) => sessionIds.has(idOf(name)));
}

async function* findRetiredTranscripts(owners: Owners): AsyncGenerator<Orphan> {
  for (const project of (await listBelowSdkConfig("projects")).filter(isFolder)) {
    const entries = (await listQuietly(pathOf(project))).filter(isTranscript);
    for await (const orphan of unowned(entries, owners, (name, { loopIds }) => loopIds.has(idOf(name)))) {
      yield { ...orphan, takesFolderAlong: true };
    }
  }
}

async function* findFileHistories(owners: Owners): AsyncGenerator<Orphan> {
  const entries = (await listBelowSdkConfig("file-history")).filter(isFolder);
  yield* unowned(entries, owners, (name, { loopIds }) => loopIds.has(name));
}

async function* findLoopRecords(owners: Owners): AsyncGenerator<Orphan> {
  const runs = (await listBelowSdkConfig("sessions", "durable")).filter(isFolder);
  const files = (await listBelowSdkConfig("sessions")).filter(
    (entry) => entry.isFile() && LOOP_SESSION_FILE.test(entry.name),
  );
  for (const orphans of [
    unowned(runs, owners, (name, { sessionIds }) => sessionIds.has(name)),
    // The agent loop finds a run's file by its id, which may be anywhere in the name.
    unowned(
      files,
      owners,
      (name, { loopFiles, loopIds }) => loopFiles.has(name) || [...loopIds].some((id) => name.includes(id)),
    ),
  ]) {
    for await (const orphan of orphans) {
      const changedAt = Math.max(orphan.changedAt, (await statusOf(orphan.path))?.mtimeMs ?? 0);
      if (Date.now() - changedAt > YOUNG_MS) yield orphan;
    }
  }
}

async function* findSessionFolders(owners: Owners): AsyncGenerator<Orphan> {
  for (const workspace of (await listEntries(getAgentWorkspacesDir())).filter(isFolder)) {
    for (const entry of (await listQuietly(pathOf(workspace))).filter(isFolder)) {
      const { name } = entry;
      const isOwned = ({ sessionIds, slugs }: Owners) => sessionIds.has(name) || slugs.has(name);
      if (name.startsWith(".") || WORKSPACE_METADATA_DIRS.has(name) || isOwned(owners)) continue;
      const path = pathOf(entry);
      const size = await getDirSize(path, PRESERVED_ORPHAN_SESSION_DIRS);
      if (size.count > 0) yield { kind: "directory", path, ...size, isOwned, keeps: PRESERVED_ORPHAN_SESSION_DIRS };
    }
  }
}

/** Empty if one of the folders is a link. */
async function listBelowSdkConfig(...names: string[]): Promise<Dirent[]> {
  let folder = getSdkConfigDir();
  for (const name of names) {
    folder = join(folder, name);
    if ((await statusOf(folder))?.isSymbolicLink()) return [];
  }
  return listEntries(folder);
}

async function* unowned(
  entries: readonly Dirent[],
  owners: Owners,
  isOwned: (name: string, owners: Owners) => boolean,
): AsyncGenerator<Orphan> {
  for (const entry of entries) {
    if (isOwned(entry.name, owners)) continue;
    const kind = entry.isDirectory() ? "directory" : "file";
    yield { kind, path: pathOf(entry), ...(await sizeOfEntries([entry])), isOwned: (now) => isOwned(entry.name, now) };
  }
}
