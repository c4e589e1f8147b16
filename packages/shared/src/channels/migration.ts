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

/** To the main window, when such a file is opened with the program. */
export const MIGRATION_IPC_OPEN = "migration:open-import-file";

export interface MigrationRequests {
  "migration:getExportPreview": { args: [workspaceId: string]; reply: BackupExportPreview };
  "migration:getShareExportPreview": { args: []; reply: ShareExportPreview };
  "migration:export": { args: [options: WorkspaceExportOptions]; reply: BackupExportResult };
  "migration:exportV2": { args: [options: BackupExportOptions]; reply: BackupExportResult };
  "migration:parseImportFile": { args: [filePath: string]; reply: BackupImportPreview };
  "migration:confirmImport": { args: [options: BackupImportConfirmation]; reply: BackupImportResult };
  "migration:cancelImport": { args: [importId: string]; reply: Nothing };
  "migration:openFileDialog": { args: []; reply: string | null };
  "migration:saveFileDialog": { args: [mode: MigrationMode]; reply: string | null };
  /** The file that was opened with the program, once; then null. */
  "migration:consumePendingFile": { args: []; reply: string | null };
}

export interface MigrationEvents {
  [MIGRATION_IPC_OPEN]: [];
}
