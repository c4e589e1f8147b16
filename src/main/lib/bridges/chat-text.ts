// Text on its way from a chat to the agent, and back.
import { headOf } from "@velmora/shared/utils/cut-text.ts";
import { minuteText } from "@velmora/shared/utils/minute-text.ts";

/** The blocks that the program puts into a user message. */
const OWN_TAG =
  /<(?=\s*\/?\s*(?:bridge_context|quoted_message|interactive_card|attached_files|media_references|group_extra|user_message)\b)/gi;

/** Changes such tags in a text from outside, so that it can't open or close one of the program's blocks. */
export function defuseTags(text: string): string {
  return text.replace(OWN_TAG, "&lt;");
}

/** For names and ids, so that they can't begin a new line. */
export function toOneLine(text: string): string {
  return text.replace(/[\p{Cc}\u2028\u2029]+/gu, " ");
}

/** Cuts the text into pieces of at most `limit` UTF-16 units. */
export function* cutIntoPieces(text: string, limit: number): Generator<string> {
  for (let rest = text; rest; ) {
    const piece = headOf(rest, limit);
    yield piece;
    rest = rest.slice(piece.length);
  }
}

/** Messages are as old as this if the computer has slept meanwhile. */
const LATE_MS = 60 * 60_000;

/** When a message was written, if that was long ago. `time` is in epoch milliseconds, as platforms give it. */
export function timeIfLate(time: unknown): number | undefined {
  const writtenAt = Number(time);
  return writtenAt > 0 && Date.now() - writtenAt > LATE_MS ? writtenAt : undefined;
}

export interface WrittenText {
  text: string;
  /** When it was written, if that was long ago: "tomorrow" is counted from then. */
  writtenAt?: number;
}

/** Joins texts, oldest first. If only some have come late, or from different times, these begin with their time. */
export function joinTexts(written: readonly WrittenText[]): WrittenText {
  const times = written.map(({ writtenAt }) => writtenAt && minuteText(writtenAt));
  const isFromOneTime = new Set(times).size === 1;
  const texts = written.flatMap(({ text }, index) => {
    const time = isFromOneTime || !times[index] ? "" : `（写于 ${times[index]}）`;
    return text.trim() ? time + text.trim() : [];
  });
  return { text: texts.join("\n\n"), writtenAt: times.every(Boolean) ? written.at(-1)!.writtenAt : undefined };
}

/** Reads a text field of a platform's message. Returns "" if it is anything else. */
export function textOf(value: unknown): string {
  return typeof value === "string" ? value : "";
}
