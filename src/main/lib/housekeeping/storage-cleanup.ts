// Frees disk space: removes temporary files, remains of deleted sessions, and data of sessions that were archived long
// ago. Doesn't change any index, and reports each error.
import { rmdirSync } from "node:fs";
import { dirname } from "node:path";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { StorageCleanupOptions, StorageCleanupResult } from "@velmora/shared/types/storage.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { BELONGINGS, type Belonging, pathsOf } from "../sessions/session-belongings.ts";
import { ownMemoryOf, usersOfMemories } from "../sessions/session-memory.ts";
import { getSetting } from "../settings/settings-service.ts";
import { aloneWithOrphans, listHeldTempFolders } from "../storage/cleanup-guards.ts";
import { isFolderName } from "../storage/folder-name.ts";
import { listEntries, removeTree, statusOf } from "../storage/folder-trees.ts";
import { DamagedIndexError, findOrphans, readOwners, type SessionRecords } from "./storage-orphans.ts";
import { getDirSize, managedTempFolders, pathOf, sizeOfEntries } from "./storage-sizes.ts";

const DAY_MS = 86_400_000;

const noResult = (): StorageCleanupResult => ({ freedBytes: 0, deletedCount: 0, errors: [] });
const megabytes = (bytes: number) => (bytes / 1024 / 1024).toFixed(1);

export async function cleanupStorage(
  { categories, orphansOnly, archivedBeforeDays }: StorageCleanupOptions,
  store: SessionRecords,
): Promise<StorageCleanupResult> {
  if (!Array.isArray(categories)) throw new Error("清理选项无效");
  const result = noResult();
  for (const key of categories) {
    if (key === "temp-files") {
      await cleanupTempFiles(result);
    } else if (orphansOnly) {
      for (const belonging of BELONGINGS.filter(({ category }) => category === key))
        await aloneWithOrphans(() => cleanupOrphans(belonging, store, result));
    } else if (archivedBeforeDays > 0 && (key === "agent-sessions" || key === "sdk-config")) {
      await cleanupArchivedSessions(archivedBeforeDays, store, result);
    }
  }
  if (result.freedBytes > 0)
    console.log(`[存储清理] 共释放 ${megabytes(result.freedBytes)} MB，${result.deletedCount} 项`);
  return { ...result, errors: [...new Set(result.errors)] };
}

/** Does what the two settings say. */
export async function cleanupStorageAtStart(store: SessionRecords): Promise<void> {
  const archivedBeforeDays = getSetting("autoCleanupArchivedDays");
  const report = (what: string, { freedBytes, errors }: StorageCleanupResult) => {
    if (freedBytes > 0) console.log(`[存储清理] 启动时清理了 ${megabytes(freedBytes)} MB ${what}`);
    for (const error of errors) console.error("[存储清理] 启动时清理失败:", error);
  };
  if (getSetting("autoCleanupTempOnStart")) report("临时文件", await cleanupTempFiles());
  if (archivedBeforeDays > 0) {
    const options = { orphansOnly: false, archivedBeforeDays };
    report("归档数据", await cleanupStorage({ categories: ["agent-sessions", "sdk-config"], ...options }, store));
  }
}

// --- Temporary files -------------------------------------------------------------------------------------------------

/** The folders are created again when they are needed. */
export async function cleanupTempFiles(result = noResult()): Promise<StorageCleanupResult> {
  const before = { ...result };
  for (const folder of managedTempFolders()) {
    try {
      await emptyTempFolder(folder, result);
    } catch (error) {
      result.errors.push(`清理临时目录失败 ${folder}: ${errorMessage(error)}`);
    }
  }
  const [bytes, count] = [result.freedBytes - before.freedBytes, result.deletedCount - before.deletedCount];
  if (bytes > 0) console.log(`[存储清理] 已清理临时文件 ${megabytes(bytes)} MB，${count} 个文件`);
  return result;
}

async function emptyTempFolder(folder: string, result: StorageCleanupResult): Promise<void> {
  if (!(await statusOf(folder))?.isDirectory()) return;
  for (const entry of await listEntries(folder)) {
    if (listHeldTempFolders().includes(pathOf(entry))) continue;
    const { bytes, count } = await sizeOfEntries([entry]);
    await removeTree(pathOf(entry));
    result.freedBytes += bytes;
    result.deletedCount += count;
  }
  if (!listHeldTempFolders().some((held) => dirname(held) === folder)) removeIfEmpty(folder);
}

/** Synchronous, so that no other part of the program can begin to use the folder in between. */
function removeIfEmpty(folder: string): void {
  try {
    rmdirSync(folder);
  } catch {
    // The folder isn't empty, or can't be removed. An empty folder takes no room.
  }
}

// --- Orphans ---------------------------------------------------------------------------------------------------------

async function cleanupOrphans(
  belonging: Belonging,
  store: SessionRecords,
  result: StorageCleanupResult,
): Promise<void> {
  try {
    const owners = readOwners(store);
    const index = store.readAgentSessionIndex();
    for await (const orphan of findOrphans(belonging, owners)) {
      // A new session may use the file by now.
      if (store.readAgentSessionIndex() !== index && readOwners(store).has(orphan.owner)) continue;
      await remove(orphan, result, () => removeOrphan(orphan.path, belonging));
    }
  } catch (error) {
    const failure = `清理孤儿${belonging.label}失败: ${errorMessage(error)}`;
    result.errors.push(error instanceof DamagedIndexError ? error.message : failure);
  }
}

async function removeOrphan(path: string, { keeps, remove }: Belonging): Promise<void> {
  if (keeps) {
    for (const entry of await listEntries(path)) {
      if ((entry.isFile() || entry.isDirectory()) && !keeps.includes(entry.name)) await removeTree(pathOf(entry));
    }
    removeIfEmpty(path);
  } else {
    await (remove ?? removeTree)(path);
  }
}

/** Empty folders aren't counted. */
async function remove(
  { path, bytes }: { path: string; bytes: number },
  result: StorageCleanupResult,
  removal = () => removeTree(path),
): Promise<void> {
  try {
    await removal();
    result.freedBytes += bytes;
    if (bytes > 0) result.deletedCount += 1;
  } catch (error) {
    result.errors.push(`删除失败 ${path}: ${errorMessage(error)}`);
  }
}

// --- Archived sessions -----------------------------------------------------------------------------------------------

/** The sessions' records stay, and so do their folders in the workspaces. */
async function cleanupArchivedSessions(
  days: number,
  store: SessionRecords,
  result: StorageCleanupResult,
): Promise<void> {
  const cutoff = Date.now() - days * DAY_MS;
  // What a paused run has done so far is still needed.
  const isDue = ({ id, archived, archivedAt = 0, updatedAt, durablePending }: AgentSessionMeta) =>
    archived && !durablePending && Math.max(archivedAt, updatedAt) <= cutoff && isFolderName(id);
  const listDue = () => store.readAgentSessionIndex().sessions.filter(isDue);
  // Once for all, since the old works of many years come by at each start.
  const users = usersOfMemories(store.readAgentSessionIndex().sessions);
  const said = BELONGINGS.filter(({ category }) => category !== "workspaces");
  for (const session of listDue()) {
    const { id } = session;
    const own = ownMemoryOf(session, users);
    const leftovers = [];
    for (const path of (await Promise.all(said.map((belonging) => pathsOf(belonging, own)))).flat()) {
      const status = await statusOf(path);
      if (status) leftovers.push({ path, bytes: status.isDirectory() ? (await getDirSize(path)).bytes : status.size });
    }
    // Asked again, since the person may have continued the session meanwhile.
    for (const leftover of leftovers) if (listDue().some((due) => due.id === id)) await remove(leftover, result);
  }
}
