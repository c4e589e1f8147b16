// Backup and share files. Their actions are written in camel case, unlike all others.
import type {
  BackupExportOptions,
  BackupExportPreview,
  BackupExportResult,
  BackupImportConfirmation,
  BackupImportPreview,
  BackupImportResult,
  MigrationMode,
  ShareExportPreview,
  WorkspaceExportOptions,
} from "../types/migration.ts";
import type { Nothing } from "./nothing.ts";
import { type ByChannel, request } from "./request.ts";

/** To the main window, when such a file is opened with the program. */
export const MIGRATION_IPC_OPEN = "migration:open-import-file";

export const MIGRATION_REQUESTS = {
  migrationGetExportPreview: request("migration:getExportPreview").as<(workspaceId: string) => BackupExportPreview>(1),
  migrationGetShareExportPreview: request("migration:getShareExportPreview").as<() => ShareExportPreview>(0),
  /** One workspace. */
  migrationExport: request("migration:export").as<(options: WorkspaceExportOptions) => BackupExportResult>(1),
  /** Any selection of workspaces. */
  migrationExportV2: request("migration:exportV2").as<(options: BackupExportOptions) => BackupExportResult>(1),
  /** Unpacks the file and shows what an import would bring. */
  migrationParseImportFile: request("migration:parseImportFile").as<(filePath: string) => BackupImportPreview>(1),
  migrationConfirmImport:
    request("migration:confirmImport").as<(options: BackupImportConfirmation) => BackupImportResult>(1),
  migrationCancelImport: request("migration:cancelImport").as<(importId: string) => Nothing>(1),
  /** Null when the user cancelled. */
  migrationOpenFileDialog: request("migration:openFileDialog").as<() => string | null>(0),
  /** Null when the user cancelled. */
  migrationSaveFileDialog: request("migration:saveFileDialog").as<(mode: MigrationMode) => string | null>(1),
  /** The file that was opened with the program, once; then null. */
  migrationConsumePendingFile: request("migration:consumePendingFile").as<() => string | null>(0),
};

export type MigrationRequests = ByChannel<typeof MIGRATION_REQUESTS>;

export interface MigrationEvents {
  [MIGRATION_IPC_OPEN]: [];
}
