// How much room the data folder takes, and cleaning it up.

export type StorageCategoryKey =
  "agent-sessions" | "sdk-config" | "workspaces" | "conversations" | "attachments" | "temp-files";

/** Something that no session or workspace refers to any more. */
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
  /** The first ones found. */
  orphanItems: StorageOrphanItem[];
  orphanItemsTruncated: boolean;
}

export interface StorageStats {
  categories: StorageCategory[];
  totalBytes: number;
  calculatedAt: number;
  /** Why no orphans were looked for. */
  indexError?: string;
}

export interface StorageCleanupOptions {
  categories: StorageCategoryKey[];
  orphansOnly: boolean;
  /** Removes the transcripts of sessions archived for this many days; 0 for none. */
  archivedBeforeDays: number;
}

export interface StorageCleanupResult {
  freedBytes: number;
  deletedCount: number;
  errors: string[];
}
