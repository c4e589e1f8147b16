// Removes folders that may hold very many files without holding up anybody: they leave their place at once, and go file by file
// afterwards. What the program's end leaves of them, the next start clears away with the other temporary files.
import { randomUUID } from "node:crypto";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { renameWhenFree } from "../../../host/busy-files.ts";
import { getAppTempDir } from "./config-paths.ts";
import { removeTree } from "./folder-trees.ts";
import { rmSyncWithRetry } from "./fs-retry.ts";

/** Its name is free afterwards. A folder that is not there is no failure. */
export function discardFolder(folder: string): void {
  const waiting = join(getAppTempDir(), "discarded");
  const discarded = join(waiting, randomUUID());
  try {
    mkdirSync(waiting, { recursive: true });
    renameWhenFree(folder, discarded, 1);
  } catch {
    // It is busy, on another volume, or not there.
    rmSyncWithRetry(folder, { recursive: true, force: true });
    return;
  }
  removeTree(discarded).catch((error) => console.warn("[存储清理] 删除目录失败，下次启动时重试:", discarded, error));
}
