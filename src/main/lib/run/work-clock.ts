// How long a run has worked. The time is noted every few seconds, so that a run which goes on after a pause or a crash
// counts on from there.
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import { removeIfFree } from "../storage/fs-retry.ts";

const NOTE_EVERY_MS = 5000;

export interface WorkClock {
  elapsedMs(): number;
  /** Doesn't count the time until the person has answered. */
  leaveOut<Answer>(answer: Promise<Answer>): Promise<Answer>;
  /** Takes off the time of an answer that a message has interrupted: the next answer has its own. */
  takeOff(ms: number): void;
  /** `goesOn`: the run was only paused. */
  end(goesOn: boolean): void;
}

/** `isResumed`: the run counts on from the time that is noted. */
export function startWorkClock(notePath: string, startedAt: number, isResumed = false): WorkClock {
  const earlierMs = isResumed ? readNote(notePath) : 0;
  let leftOutMs = 0;
  let waiting = 0;
  let waitsSince = 0;
  const elapsedMs = () => earlierMs + (waiting > 0 ? waitsSince : Date.now()) - startedAt - leftOutMs;
  const note = () => {
    try {
      mkdirSync(dirname(notePath), { recursive: true });
      writeFileSync(notePath, String(elapsedMs()));
    } catch (error) {
      console.warn("[Agent 编排] 无法记录执行时间:", error);
    }
  };
  const timer = setInterval(note, NOTE_EVERY_MS).unref();
  return {
    elapsedMs,
    async leaveOut(answer) {
      if (waiting++ === 0) waitsSince = Date.now();
      try {
        return await answer;
      } finally {
        if (--waiting === 0) leftOutMs += Date.now() - waitsSince;
      }
    },
    takeOff(ms) {
      // Two messages may interrupt an answer at nearly the same time.
      leftOutMs += Math.min(ms, elapsedMs());
    },
    end(goesOn) {
      clearInterval(timer);
      if (goesOn) note();
      else removeIfFree(notePath);
    },
  };
}

function readNote(path: string): number {
  try {
    return Number(readFileSync(path, "utf8")) || 0;
  } catch {
    // A run that ended at once has left none.
    return 0;
  }
}
