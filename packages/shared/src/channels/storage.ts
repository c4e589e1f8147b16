// The room that the data folder takes.
import type { StorageCleanupOptions, StorageCleanupResult, StorageStats } from "../types/storage.ts";

export const STORAGE_IPC_CHANNELS = {
  GET_STATS: "storage:get-stats",
  CLEANUP: "storage:cleanup",
  CLEANUP_TEMP: "storage:cleanup-temp",
} as const;

export interface StorageRequests {
  "storage:get-stats": { args: []; reply: StorageStats };
  "storage:cleanup": { args: [options: StorageCleanupOptions]; reply: StorageCleanupResult };
  "storage:cleanup-temp": { args: []; reply: StorageCleanupResult };
}
