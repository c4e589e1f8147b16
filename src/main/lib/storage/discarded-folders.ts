// Removes folders with very many files without blocking other work. They are renamed at once, and then deleted file by
// file. If the program ends before that, the next start deletes the rest with the other temporary files.
import { randomUUID } from "node:crypto";
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import { renameWhenFree } from "../../../host/busy-files.ts";
import { getAppTempDir } from "./config-paths.ts";
import { removeTree } from "./folder-trees.ts";
import { rmSyncWithRetry } from "./fs-retry.ts";

/** The name can be used again afterwards. Does nothing if there is no such folder. */
export function discardFolder(folder: string): void {
  const waiting = join(getAppTempDir(), "discarded");
  const discarded = join(waiting, randomUUID());
  try {
    mkdirSync(waiting, { recursive: true });
    renameWhenFree(folder, discarded, 1);
  } catch {
    // The folder is in use, on another volume, or doesn't exist.
    rmSyncWithRetry(folder, { recursive: true, force: true });
    return;
  }
  removeTree(discarded).catch((error) => console.warn("[存储清理] 删除目录失败，下次启动时重试:", discarded, error));
}
