// Stores the person's notes. If the stored text can't be read, it is never replaced. If there are several versions, the
// newest one is kept. A text that another program has written is only replaced after it was loaded.
import { readFileSync, statSync } from "node:fs";
import type { ScratchPadPatch } from "@velmora/shared/channels/scratch-pad.ts";
import { fsErrorCode } from "../../../host/busy-files.ts";
import { getScratchPadPath } from "../storage/config-paths.ts";
import { writeTextFileAtomic } from "../storage/safe-file.ts";

export interface ScratchPad {
  /** Fails if the text exists but can't be read. Nothing can be saved then. */
  load(): string;
  /**
   * Returns false if the text can't be written, if another program has changed the file, or if another page has saved
   * it after `knownAt`. A text that arrives after one that was sent later is ignored.
   */
  save(content: string | ScratchPadPatch, sentAt?: number, knownAt?: number): boolean;
  /** The last save of a page that is closing. */
  saveFinally(content: string): boolean;
}

export function createScratchPad(now = () => Date.now()): ScratchPad {
  let isSafeToWrite = true;
  let stored = "";
  /** Of the file as it was last loaded or saved. Undefined if that hasn't happened yet. */
  let stamp: string | undefined;
  let newest = Number.NEGATIVE_INFINITY;

  function write(content: string | ScratchPadPatch, problem: string, sentAt: number): boolean {
    if (!isSafeToWrite || (stamp !== undefined && stamp !== readStamp())) return false;
    try {
      const text = typeof content === "string" ? content : applyPatch(stored, content);
      writeTextFileAtomic(getScratchPadPath(), text);
      stored = text;
      stamp = readStamp();
      newest = sentAt;
      return true;
    } catch (error) {
      console.error(`[ScratchPad] ${problem}:`, error);
      return false;
    }
  }

  return {
    load() {
      try {
        stamp = readStamp();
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
    save(content, sentAt = now(), knownAt = sentAt) {
      // If the clock was set back, the times can't be compared.
      if (newest > now()) newest = Number.NEGATIVE_INFINITY;
      if (sentAt < newest) return true;
      return knownAt >= newest && write(content, "保存失败", sentAt);
    },
    saveFinally: (content) => write(content, "同步保存失败", now()),
  };
}

/** Empty if there is no file. */
function readStamp(): string {
  const status = statSync(getScratchPadPath(), { throwIfNoEntry: false });
  return status ? `${status.ino} ${status.size} ${status.mtimeMs}` : "";
}

function applyPatch(base: string, { baseLength, pieces }: ScratchPadPatch): string {
  if (base.length !== baseLength) throw new Error("这次修改针对的不是已保存的内容");
  return pieces.map((piece) => (typeof piece === "string" ? piece : base.slice(...piece))).join("");
}
