// A message text as the composer's own HTML, for texts that come back without it: the tokens in them become chips again.
import { escapeMarkup } from "@velmora/shared/utils/escape-markup.ts";
import {
  decodePercent,
  type MentionKind,
  type MentionReference,
  splitMentionSegments,
} from "@velmora/shared/utils/mention-tokens.ts";
import {
  formatAgentHistoryQuoteLabel,
  parseAgentHistoryQuoteToken,
  type QuotedSelection,
} from "../../rules/selection-quotes.ts";

export function plainTextToParagraphHtml(text: string): string {
  const trimmed = text.trim();
  if (!trimmed) return "";
  return splitMentionSegments(trimmed)
    .map((segment) => (segment.type === "text" ? writeText(segment.value) : writeChip(segment)))
    .join("")
    .split(/\n{2,}/)
    .map((paragraph) => `<p>${paragraph.replaceAll("\n", "<br>")}</p>`)
    .join("");
}

const QUOTE_TOKEN = /(&quote:[^\s]+)/;

function writeText(text: string): string {
  return text
    .split(QUOTE_TOKEN)
    .map((part) => {
      const quote = parseAgentHistoryQuoteToken(part);
      return quote ? writeQuote(quote, part) : escapeMarkup(part);
    })
    .join("");
}

function writeQuote(quote: QuotedSelection, token: string): string {
  const { messageId, selectionStart = "", selectionEnd = "" } = quote;
  return writeSpan(`${messageId}:${selectionStart}:${selectionEnd}`, formatAgentHistoryQuoteLabel(quote), "&", {
    "data-mention-quote": token.slice("&quote:".length),
  });
}

const TRIGGERS: Partial<Record<MentionKind, string>> = { file: "@", skill: "/", mcp: "#" };

function writeChip({ referenceType: kind, raw, label }: MentionReference): string {
  const isTyped = kind === "todo" || kind === "calendar_event" || kind === "agent";
  return writeSpan(
    kind === "file" ? decodePercent(raw) : raw,
    label,
    TRIGGERS[kind] ?? "&",
    isTyped ? { "data-mention-reference-type": kind } : {},
  );
}

function writeSpan(id: string, label: string, trigger: string, more: Record<string, string>): string {
  const attributes = { "data-id": id, "data-label": label, "data-mention-suggestion-char": trigger, ...more };
  const written = Object.entries(attributes).map(([name, value]) => ` ${name}="${escapeMarkup(value)}"`);
  return `<span data-type="mention"${written.join("")}>${escapeMarkup(label)}</span>`;
}
