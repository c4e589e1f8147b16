// The message or note from which a quote was taken. It is sent to the chat's model with the quote, because the model
// doesn't know the session.
import { headOf, tailOf } from "@velmora/shared/utils/cut-text.ts";
import { atom } from "jotai";
import { buildQuotedBlock, type QuotedSelection } from "../rules/selection-quotes.ts";

const LABEL = "引用文字的前后文";
const MAX_CHARACTERS = 4000;
/**
 * The number of characters that is used to find the quote. This is enough to find it, and usually ends before the first
 * line break.
 */
const BEGINNING = 12;

/** The messages for quotes that haven't been sent yet, by conversation. */
export const quotedMessagesAtom = atom(new Map<string, string>());

export function quoteWithItsMessage(quote: QuotedSelection, message = ""): string {
  const { text, messageId, messageRole } = quote;
  if (message.length <= text.length) return buildQuotedBlock(quote);
  const source = { filePath: LABEL, sourceLabel: LABEL, sourceType: "agent-history", messageId, messageRole } as const;
  return buildQuotedBlock({ ...source, text: cutAround(message, text), capturedAt: 0 }) + buildQuotedBlock(quote);
}

/** Whether the person has selected the quote. False if the program has added it. */
export const isSelected = ({ label }: { label: string }): boolean => label !== LABEL;

function cutAround(message: string, selected: string): string {
  if (message.length <= MAX_CHARACTERS) return message;
  const position = message.indexOf(selected.split("\n", 1)[0]!.slice(0, BEGINNING));
  const middle = position + Math.min(selected.length, MAX_CHARACTERS) / 2;
  const start = Math.max(0, Math.min(Math.floor(middle - MAX_CHARACTERS / 2), message.length - MAX_CHARACTERS));
  const end = start + MAX_CHARACTERS;
  const kept = tailOf(headOf(message, end), MAX_CHARACTERS);
  return `${start > 0 ? "…" : ""}${kept}${end < message.length ? "…" : ""}`;
}
