// Files for backups and for sharing. Unlike all others, these channels have names in camel case.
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

/** Sent to the main window when such a file is opened with the program. */
export const MIGRATION_IPC_OPEN = "migration:open-import-file";

export const MIGRATION_REQUESTS = {
  migrationGetExportPreview: request("migration:getExportPreview").as<(workspaceId: string) => BackupExportPreview>(1),
  migrationGetShareExportPreview: request("migration:getShareExportPreview").as<() => ShareExportPreview>(0),
  /** Exports a single workspace. */
  migrationExport: request("migration:export").as<(options: WorkspaceExportOptions) => BackupExportResult>(1),
  /** Exports any selection of workspaces. */
  migrationExportV2: request("migration:exportV2").as<(options: BackupExportOptions) => BackupExportResult>(1),
  /** Unpacks the file, and returns what an import would add. */
  migrationParseImportFile: request("migration:parseImportFile").as<(filePath: string) => BackupImportPreview>(1),
  migrationConfirmImport:
    request("migration:confirmImport").as<(options: BackupImportConfirmation) => BackupImportResult>(1),
  migrationCancelImport: request("migration:cancelImport").as<(importId: string) => Nothing>(1),
  /** Returns null if the user has cancelled. */
  migrationOpenFileDialog: request("migration:openFileDialog").as<() => string | null>(0),
  /** Returns null if the user has cancelled. */
  migrationSaveFileDialog: request("migration:saveFileDialog").as<(mode: MigrationMode) => string | null>(1),
  /** Returns the file that was opened with the program. Only the first call gets it, and later ones get null. */
  migrationConsumePendingFile: request("migration:consumePendingFile").as<() => string | null>(0),
};

export type MigrationRequests = ByChannel<typeof MIGRATION_REQUESTS>;

export interface MigrationEvents {
  [MIGRATION_IPC_OPEN]: [];
}
