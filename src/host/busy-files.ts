// On Windows a virus scanner or an indexer holds a fresh file open for a moment, and nothing can be renamed or removed
// meanwhile. So every file here is renamed by these functions, which try again; `npm run check` holds it.
import { renameSync } from "node:fs";
import { rename } from "node:fs/promises";
import { setTimeout as pause } from "node:timers/promises";

export const MAX_ATTEMPTS = 5;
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
 * Repeats the operation with growing waits while it fails because something is busy; then throws the last error. Blocks the
 * calling thread, waits included: at most 750 ms.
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

/** One attempt serves a caller that has another way. */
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
