// The disk space that the data folder takes, and how to free some of it.

export type StorageCategoryKey =
  "agent-sessions" | "sdk-config" | "workspaces" | "conversations" | "attachments" | "temp-files";

/** Something to which no session or workspace refers any more. */
export interface StorageOrphanItem {
  kind: "file" | "directory";
  path: string;
  bytes: number;
  count: number;
}

export interface StorageCategory {
  label: string;
  key: StorageCategoryKey;
  bytes: number;
  count: number;
  hasOrphans: boolean;
  orphanBytes: number;
  orphanCount: number;
  /** The first of the items that were found. */
  orphanItems: StorageOrphanItem[];
  orphanItemsTruncated: boolean;
}

export interface StorageStats {
  categories: StorageCategory[];
  totalBytes: number;
  calculatedAt: number;
  /** Why the program hasn't looked for unused items. */
  indexError?: string;
}

export interface StorageCleanupOptions {
  categories: StorageCategoryKey[];
  orphansOnly: boolean;
  /** Deletes the transcripts of sessions that have been archived for this many days. With 0, none are deleted. */
  archivedBeforeDays: number;
}

export interface StorageCleanupResult {
  freedBytes: number;
  deletedCount: number;
  errors: string[];
}
