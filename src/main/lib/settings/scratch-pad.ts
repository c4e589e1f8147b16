// The person's one page of notes. A text that could not be read is never replaced, and the newest one always wins.
import { readFileSync } from "node:fs";
import type { ScratchPadPatch } from "@velmora/shared/channels/scratch-pad.ts";
import { fsErrorCode } from "../../../host/busy-files.ts";
import { getScratchPadPath } from "../storage/config-paths.ts";
import { writeTextFileAtomic } from "../storage/safe-file.ts";

export interface ScratchPad {
  /** Fails when the text is there but can't be read. Then nothing is saved until it can. */
  load(): string;
  /** False when the text could not be written. One that was sent before the last `saveFinally`, and overtaken, is dropped. */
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

function applyPatch(base: string, { baseLength, pieces }: ScratchPadPatch): string {
  if (base.length !== baseLength) throw new Error("这次修改针对的不是已保存的内容");
  return pieces.map((piece) => (typeof piece === "string" ? piece : base.slice(...piece))).join("");
}
