// The message or note that a quoted text comes from. A chat's model gets it along with the quote: it knows nothing of
// the session.
import { atom } from "jotai";
import { buildQuotedBlock, type QuotedSelection } from "../rules/selection-quotes.ts";

const LABEL = "引用文字的前后文";
const MAX_CHARACTERS = 4000;
/** Enough to find a quote again, and short enough to end before its first line break. */
const BEGINNING = 12;

/** By conversation, while its quote waits to be sent. */
export const quotedMessagesAtom = atom(new Map<string, string>());

export function quoteWithItsMessage(quote: QuotedSelection, message = ""): string {
  const { text, messageId, messageRole } = quote;
  if (message.length <= text.length) return buildQuotedBlock(quote);
  const source = { filePath: LABEL, sourceLabel: LABEL, sourceType: "agent-history", messageId, messageRole } as const;
  return buildQuotedBlock({ ...source, text: cutAround(message, text), capturedAt: 0 }) + buildQuotedBlock(quote);
}

/** True for a quote that the person has selected, false for one that the program has added. */
export const isSelected = ({ label }: { label: string }): boolean => label !== LABEL;

function cutAround(message: string, selected: string): string {
  if (message.length <= MAX_CHARACTERS) return message;
  const position = message.indexOf(selected.split("\n", 1)[0]!.slice(0, BEGINNING));
  const middle = position + Math.min(selected.length, MAX_CHARACTERS) / 2;
  const start = Math.max(0, Math.min(Math.floor(middle - MAX_CHARACTERS / 2), message.length - MAX_CHARACTERS));
  const end = start + MAX_CHARACTERS;
  return `${start > 0 ? "…" : ""}${message.slice(start, end).toWellFormed()}${end < message.length ? "…" : ""}`;
}
