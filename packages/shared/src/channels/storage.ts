// The disk space that the data folder takes.
import type { StorageCleanupOptions, StorageCleanupResult, StorageStats } from "../types/storage.ts";
import { type ByChannel, request } from "./request.ts";

export const STORAGE_REQUESTS = {
  getStorageStats: request("storage:get-stats").as<() => StorageStats>(0),
  cleanupStorage: request("storage:cleanup").as<(options: StorageCleanupOptions) => StorageCleanupResult>(1),
  /** Removes previews, downloads and other temporary files. */
  cleanupTempStorage: request("storage:cleanup-temp").as<() => StorageCleanupResult>(0),
};

export type StorageRequests = ByChannel<typeof STORAGE_REQUESTS>;
