// Some models write their thoughts into the answer, between the tags <think> and </think>. Often the first tag is
// missing, because the model's chat template has written it.
import { maskCode } from "./code-spans.ts";

export interface WrittenThoughts {
  /** All that stands before the thoughts, between them and the answer, with the tags. Needed to write them again. */
  opening: string;
  thinking: string;
  closing: string;
  /** The answer behind them. */
  text: string;
}

const OPENING = /^\s*<think>\s*/;
/** Only at the end or the beginning of a line. Elsewhere the answer is about the tag. */
const CLOSING = /\s*(?:^[ \t]*<\/think>|<\/think>[ \t]*$)\s*/m;

/** The end of thoughts without a beginning. If both tags are there, the answer is about them. */
function findLostEnd(said: string): RegExpExecArray | null {
  const end = CLOSING.exec(said);
  return end && said.slice(0, end.index).includes("<think>") ? null : end;
}

/** Undefined if there are none. While the answer is being written, the thoughts may still lack their end. */
export function splitThoughts(said: string): WrittenThoughts | undefined {
  if (!said.includes("think>")) return undefined;
  const opening = OPENING.exec(said)?.[0] ?? "";
  const rest = said.slice(opening.length);
  // Thoughts may hold half a block of code, so that their end seems to be a part of it.
  const end = opening ? /\s*<\/think>\s*/.exec(rest) : findLostEnd(maskCode(rest));
  if (!end) return opening ? { opening, thinking: rest, closing: "", text: "" } : undefined;
  const closing = rest.slice(end.index, end.index + end[0].length);
  return { opening, thinking: rest.slice(0, end.index), closing, text: rest.slice(end.index + closing.length) };
}

export const joinThoughts = ({ opening, thinking, closing, text }: WrittenThoughts): string =>
  opening + thinking + closing + text;

/** All thoughts together, and the answer without them. */
export function readThoughts(said: string): { thinking: string; text: string } {
  const parts: string[] = [];
  let text = said;
  for (let found = splitThoughts(text); found; found = text ? splitThoughts(text) : undefined) {
    parts.push(found.thinking);
    text = found.text;
  }
  return { thinking: parts.join("\n\n"), text };
}
