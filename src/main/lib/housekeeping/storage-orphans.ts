// Finds what deleted sessions have left behind. Both the measurement and the clean-up use this, so they always agree.
import { hash } from "node:crypto";
import { lstatSync } from "node:fs";
import { join } from "node:path";
import { readConversationsForChange } from "../chat/conversation-index.ts";
import { type Belonging, foldersOf } from "../sessions/session-belongings.ts";
import { loopIdsOf } from "../sessions/session-memory.ts";
import type { SessionIndex } from "../sessions/session-store.ts";
import {
  getAgentSessionsIndexPath,
  getAgentWorkspacesIndexPath,
  getConversationsIndexPath,
} from "../storage/config-paths.ts";
import { listEntries, statusOf } from "../storage/folder-trees.ts";
import { findSetAsideCopy } from "../storage/safe-file.ts";
import { readWorkspacesForChange } from "../workspaces/workspace-index.ts";
import { getDirSize, listQuietly, pathOf, type Size, sizeOfEntries } from "./storage-sizes.ts";

/** Younger files are left alone, since a first run writes its files before the index contains it. */
const YOUNG_MS = 60 * 60 * 1000;

export type SessionRecords = Pick<SessionIndex, "readAgentSessionIndex">;

export interface Orphan extends Size {
  kind: "file" | "directory";
  path: string;
  /** Look among the owners again just before removing the orphan. */
  owner: string;
}

/** The ids of all sessions, chats and workspaces, and the names that stand for these ids on the disk. */
export type Owners = ReadonlySet<string>;

export class DamagedIndexError extends Error {
  constructor(path: string, cause?: unknown) {
    super(`工作、问答或项目索引已损坏，已跳过清理：${path}`, { cause });
  }
}

/**
 * Throws a `DamagedIndexError` if an index is damaged. It would be read as empty, and everything would seem to be an
 * orphan.
 */
export function readOwners(store: SessionRecords): Owners {
  const sessions = readSoundIndex(getAgentSessionsIndexPath(), () => store.readAgentSessionIndex().sessions);
  const workspaces = readSoundIndex(getAgentWorkspacesIndexPath(), readWorkspacesForChange);
  const chats = readSoundIndex(getConversationsIndexPath(), readConversationsForChange);
  return new Set([
    ...workspaces.map(({ slug }) => slug),
    ...sessions.flatMap(loopIdsOf),
    // Pictures are stored by the hash.
    ...[...sessions, ...chats].flatMap(({ id }) => [id, hash("sha256", id)]),
  ]);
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

export async function* findOrphans(belonging: Belonging, owners: Owners): AsyncGenerator<Orphan> {
  const { ending = "", isSpread, keeps, comesFirst, findOwners } = belonging;
  if (leadsElsewhere(belonging.place())) return;
  const ownerOf = (await findOwners?.()) ?? ((name) => name);
  for (const folder of foldersOf(belonging)) {
    for (const entry of await (isSpread ? listQuietly : listEntries)(folder)) {
      if (ending ? !(entry.isFile() && entry.name.endsWith(ending)) : !entry.isDirectory()) continue;
      const owner = ownerOf(entry.name.slice(0, entry.name.length - ending.length));
      if (owner === undefined || owners.has(owner)) continue;
      const path = pathOf(entry);
      const size = ending ? await sizeOfEntries([entry]) : await getDirSize(path, keeps);
      if (keeps && size.count === 0) continue;
      const changedAt = Math.max(size.changedAt, (await statusOf(path))?.mtimeMs ?? 0);
      if (comesFirst && Date.now() - changedAt <= YOUNG_MS) continue;
      yield { kind: ending ? "file" : "directory", path, ...size, owner };
    }
  }
}

/** Whether a folder below the first is a link. */
function leadsElsewhere([root, ...names]: readonly [string, ...string[]]): boolean {
  const paths = names.map((_, index) => join(root, ...names.slice(0, index + 1)));
  return paths.some((path) => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink());
}
