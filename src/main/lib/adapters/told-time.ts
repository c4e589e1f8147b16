// When a run has last told the agent the time. A person may answer a question only after the weekend, and the agent would
// still take the day of its first message for today.
import { timeLine } from "@velmora/shared/utils/time-line.ts";

const OUTDATED_MS = 60 * 60_000;

export class ToldTime {
  #at = new Date();

  /** The present time for what the agent is told next. Empty as long as the last one will do. */
  news(): string {
    const now = new Date();
    const isRecent = Math.abs(now.getTime() - this.#at.getTime()) < OUTDATED_MS;
    if (isRecent && now.toDateString() === this.#at.toDateString()) return "";
    this.#at = now;
    return timeLine(now);
  }
}
