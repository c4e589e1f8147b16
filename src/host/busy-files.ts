// On Windows, a virus scanner or an indexer may keep a new file open for a moment, and it can't be renamed or removed
// then. So every file is renamed with these functions, which try again. `npm run check` makes sure of that.
import { renameSync } from "node:fs";
import { rename } from "node:fs/promises";
import { setTimeout as pause } from "node:timers/promises";

const MAX_ATTEMPTS = 5;
const FIRST_WAIT_MS = 50;

export function retryableFsCodes(platform: NodeJS.Platform): ReadonlySet<string> {
  return new Set(platform === "win32" ? ["EBUSY", "EPERM", "EACCES", "ENOTEMPTY"] : ["EBUSY", "ENOTEMPTY"]);
}

export const RETRYABLE_FS_CODES = retryableFsCodes(process.platform);

export function fsErrorCode(error: unknown): string | undefined {
  const code = (error as NodeJS.ErrnoException | null)?.code;
  return typeof code === "string" ? code : undefined;
}

/**
 * Repeats the operation with longer and longer pauses as long as it fails because something is in use. Then throws the
 * last error. Blocks the thread for at most 750 ms.
 */
export function retryWhileBusy<T>(operation: () => T, maxAttempts = MAX_ATTEMPTS, codes = RETRYABLE_FS_CODES): T {
  for (let attempt = 1; ; attempt++) {
    try {
      return operation();
    } catch (error) {
      if (attempt >= maxAttempts || !codes.has(fsErrorCode(error) ?? "")) throw error;
      sleepSync(waitAfter(attempt));
    }
  }
}

/** Callers that have another way can set `maxAttempts` to 1. */
export function renameWhenFree(from: string, to: string, maxAttempts = MAX_ATTEMPTS): void {
  retryWhileBusy(() => renameSync(from, to), maxAttempts);
}

/** The same without blocking. */
export async function renameSoon(from: string, to: string, maxAttempts = MAX_ATTEMPTS): Promise<void> {
  for (let attempt = 1; ; attempt++) {
    try {
      return await rename(from, to);
    } catch (error) {
      if (attempt >= maxAttempts || !RETRYABLE_FS_CODES.has(fsErrorCode(error) ?? "")) throw error;
      await pause(waitAfter(attempt));
    }
  }
}

const waitAfter = (attempt: number) => FIRST_WAIT_MS * 2 ** (attempt - 1);

export function sleepSync(ms: number): void {
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
}
