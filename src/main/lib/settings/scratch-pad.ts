// Stores the person's notes. If the stored text can't be read, it is never replaced. If there are several versions, the
// newest one is kept.
import { readFileSync } from "node:fs";
import type { ScratchPadPatch } from "@velmora/shared/channels/scratch-pad.ts";
import { fsErrorCode } from "../../../host/busy-files.ts";
import { getScratchPadPath } from "../storage/config-paths.ts";
import { writeTextFileAtomic } from "../storage/safe-file.ts";

export interface ScratchPad {
  /** Fails if the text exists but can't be read. Nothing can be saved then. */
  load(): string;
  /**
   * Returns false if the text can't be written. If the text was sent before the last `saveFinally` but arrives after
   * it, it is ignored.
   */
  save(content: string | ScratchPadPatch, sentAt?: number): boolean;
  /** The last save of a page that is closing. */
  saveFinally(content: string): boolean;
}

export function createScratchPad(now = Date.now): ScratchPad {
  let isSafeToWrite = true;
  let stored = "";
  let finalSave = Number.NEGATIVE_INFINITY;

  function write(content: string | ScratchPadPatch, problem: string): boolean {
    if (!isSafeToWrite) return false;
    try {
      const text = typeof content === "string" ? content : applyPatch(stored, content);
      writeTextFileAtomic(getScratchPadPath(), text);
      stored = text;
      return true;
    } catch (error) {
      console.error(`[ScratchPad] ${problem}:`, error);
      return false;
    }
  }

  return {
    load() {
      try {
        stored = readFileSync(getScratchPadPath(), "utf8");
        isSafeToWrite = true;
        return stored;
      } catch (error) {
        isSafeToWrite = fsErrorCode(error) === "ENOENT";
        if (isSafeToWrite) return "";
        console.error("[ScratchPad] 加载失败:", error);
        throw new Error("便签内容无法读取，暂时不会保存新内容", { cause: error });
      }
    },
    save(content, sentAt = Number.POSITIVE_INFINITY) {
      // If the clock was set back, the times can't be compared.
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

function applyPatch(base: string, { baseLength, pieces }: ScratchPadPatch): string {
  if (base.length !== baseLength) throw new Error("这次修改针对的不是已保存的内容");
  return pieces.map((piece) => (typeof piece === "string" ? piece : base.slice(...piece))).join("");
}
