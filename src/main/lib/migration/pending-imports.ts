// An import takes two requests. The first unpacks the file and shows its content, the second imports or cancels it. In
// between it is kept here, and its folder is protected from the clean-up.
import { randomUUID } from "node:crypto";
import { existsSync } from "node:fs";
import { join } from "node:path";
import type {
  BackupImportConfirmation,
  BackupImportPreview,
  BackupImportResult,
} from "@velmora/shared/types/migration.ts";
import { aloneWithOrphans, holdTempFolder } from "../storage/cleanup-guards.ts";
import { getAgentDataDir, getAppTempDir } from "../storage/config-paths.ts";
import { removeTree } from "../storage/folder-trees.ts";
import { ENTRIES } from "./archive-format.ts";
import { runImport } from "./backup-import.ts";
import { buildImportPreview } from "./import-preview.ts";
import { assertMigrationImportPath } from "./migration-file-format.ts";
import type { MigrationNeeds } from "./migration-needs.ts";
import { type UnpackedArchive, unpackArchive } from "./unpacked-archive.ts";

const PENDING_IMPORT_TTL_MS = 60 * 60 * 1000;
const GONE = "导入任务已失效，请重新选择备份文件";

interface PendingImport {
  archive: UnpackedArchive;
  /** The data folder of the account for which it was unpacked. */
  agentDataDir: string;
  createdAt: number;
  /** Never fails. */
  removeTempDir(): Promise<void>;
}

const pendingImports = new Map<string, PendingImport>();

export async function parseImportFile(filePath: string, needs: MigrationNeeds): Promise<BackupImportPreview> {
  const format = assertMigrationImportPath(filePath);
  await cleanupExpiredImports();
  const tempDir = join(getAppTempDir(), "migration", `import-${randomUUID()}`);
  const release = holdTempFolder(tempDir);
  const removeTempDir = () =>
    removeTree(tempDir)
      .catch((error) => console.warn("[数据迁移] 清理解压目录失败:", error))
      .finally(release);
  try {
    const archive = await unpackArchive(filePath, format, tempDir);
    const preview = { importId: randomUUID(), ...(await buildImportPreview(archive, needs)) };
    pendingImports.set(preview.importId, {
      archive,
      agentDataDir: getAgentDataDir(),
      createdAt: Date.now(),
      removeTempDir,
    });
    return preview;
  } catch (error) {
    await removeTempDir();
    throw error;
  }
}

export async function confirmImport(
  confirmation: BackupImportConfirmation,
  needs: MigrationNeeds,
): Promise<BackupImportResult> {
  // Taken out of the list before anything is awaited: closing the dialog sends a cancel, which must not find it.
  const pending = take(confirmation?.importId);
  if (!pending) throw new Error(GONE);
  try {
    if (getAgentDataDir() !== pending.agentDataDir) throw new Error("当前登录账号已变化，请重新选择备份文件");
    return await aloneWithOrphans(() => {
      if (!existsSync(join(pending.archive.tempDir, ENTRIES.manifest))) throw new Error(GONE);
      return runImport(pending.archive, confirmation, needs);
    });
  } finally {
    await pending.removeTempDir();
  }
}

export async function cancelImport(importId: string): Promise<void> {
  await take(importId)?.removeTempDir();
}

function take(importId: string): PendingImport | undefined {
  const pending = pendingImports.get(importId);
  pendingImports.delete(importId);
  return pending;
}

async function cleanupExpiredImports(): Promise<void> {
  for (const [importId, { createdAt }] of pendingImports) {
    if (Date.now() - createdAt > PENDING_IMPORT_TTL_MS) await cancelImport(importId);
  }
}
