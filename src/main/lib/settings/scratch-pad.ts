// The person's one page of notes. A text that could not be read is never replaced, and the newest one always wins.
import { readFileSync } from "node:fs";
import { getScratchPadPath } from "../storage/config-paths.ts";
import { fsErrorCode } from "../storage/fs-retry.ts";
import { writeTextFileAtomic } from "../storage/safe-file.ts";

export interface ScratchPad {
  /** Fails when the text is there but can't be read. Then nothing is saved until it can. */
  load(): string;
  /** False when the text could not be written. One that was sent before the last `saveFinally`, and overtaken, is dropped. */
  save(content: string, sentAt?: number): boolean;
  /** The last save of a page that is closing. */
  saveFinally(content: string): boolean;
}

export function createScratchPad(now = Date.now): ScratchPad {
  let isSafeToWrite = true;
  let finalSave = Number.NEGATIVE_INFINITY;

  function write(content: string, problem: string): boolean {
    if (!isSafeToWrite) return false;
    try {
      writeTextFileAtomic(getScratchPadPath(), content);
      return true;
    } catch (error) {
      console.error(`[ScratchPad] ${problem}:`, error);
      return false;
    }
  }

  return {
    load() {
      try {
        const text = readFileSync(getScratchPadPath(), "utf8");
        isSafeToWrite = true;
        return text;
      } catch (error) {
        isSafeToWrite = fsErrorCode(error) === "ENOENT";
        if (isSafeToWrite) return "";
        console.error("[ScratchPad] 加载失败:", error);
        throw new Error("便签内容无法读取，暂时不会保存新内容", { cause: error });
      }
    },
    save(content, sentAt = Number.POSITIVE_INFINITY) {
      // After the clock was set back, the times say nothing.
      const isOvertaken = sentAt <= finalSave && finalSave <= now();
      return isOvertaken || write(content, "保存失败");
    },
    saveFinally(content) {
      const askedAt = now();
      const isWritten = write(content, "同步保存失败");
      if (isWritten) finalSave = askedAt;
      return isWritten;
    },
  };
}
