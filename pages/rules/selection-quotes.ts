// Quotes that are sent with a message. Before that, a quote is a chip beside the composer or a token in its text. In
// the sent message it is a tagged block, which the agent reads and the message list shows as a chip. These forms must
// not change, because stored messages contain them.
import { trimMessage } from "@velmora/shared/utils/user-message.ts";
import { baseName } from "./paths.ts";

export interface QuotedSelection {
  text: string;
  /** For quotes that come from no file, the same as `sourceLabel`. */
  filePath: string;
  /** Absent means "file". */
  sourceType?: "file" | "agent-history" | "scratch-pad";
  sourceLabel?: string;
  /** 0 for a quote that was read from a token or a block. */
  capturedAt: number;
  // Only for quotes from the session's own history: the message, the selection's offsets in it, and its turn, starting
  // from 1.
  messageId?: string;
  messageRole?: QuoteRole;
  selectionStart?: number;
  selectionEnd?: number;
  turn?: number;
}

const ROLES = ["user", "assistant", "system"] as const;
export type QuoteRole = (typeof ROLES)[number];

export interface QuotedBlockChip {
  path: string;
  filename: string;
  sourceType: NonNullable<QuotedSelection["sourceType"]>;
  label?: string;
  /** Only for quotes from the history. */
  quote?: QuotedSelection;
}

const isRole = (value: unknown): value is QuoteRole => ROLES.includes(value as QuoteRole);
const isFilled = (value: unknown): value is string => typeof value === "string" && value.trim() !== "";
const isOffset = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0;
const isTurn = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 1;

interface SelectionPlace {
  selectionStart: number;
  selectionEnd: number;
  turn: number;
}

type MaybePlace = Partial<Record<keyof SelectionPlace, unknown>>;

function readPlace({ selectionStart, selectionEnd, turn }: MaybePlace): SelectionPlace | null {
  const isPlace = isOffset(selectionStart) && isOffset(selectionEnd) && selectionEnd > selectionStart && isTurn(turn);
  return isPlace ? { selectionStart, selectionEnd, turn } : null;
}

// Tokens

const TOKEN_START = "&quote:";
const TOKEN = /&quote:[A-Za-z0-9\-_.!~*'()%]+/g;

/** Null unless the quote comes from the history and its position is known. */
export function encodeAgentHistoryQuoteToken(quote: QuotedSelection): string | null {
  const place = readPlace(quote);
  if (quote.sourceType !== "agent-history" || !isFilled(quote.text) || !isFilled(quote.messageId) || !place)
    return null;
  const payload = {
    version: 1,
    text: quote.text,
    sourceLabel: quote.sourceLabel?.trim() || quote.filePath,
    messageId: quote.messageId,
    ...(isRole(quote.messageRole) && { messageRole: quote.messageRole }),
    ...place,
  };
  return TOKEN_START + encodeURIComponent(JSON.stringify(payload));
}

export function parseAgentHistoryQuoteToken(token: string): QuotedSelection | null {
  const payload = token.slice(TOKEN_START.length);
  if (!token.startsWith(TOKEN_START) || !payload || /\s/.test(payload)) return null;
  return decodeAgentHistoryQuotePayload(payload);
}

/** Reads the part of a token after "&quote:". */
export function decodeAgentHistoryQuotePayload(payload: string): QuotedSelection | null {
  let value: Record<string, unknown> | null;
  try {
    value = JSON.parse(decodeURIComponent(payload));
  } catch {
    return null;
  }
  if (typeof value !== "object" || value === null) return null;
  const { version, text, sourceLabel, messageId, messageRole } = value;
  if (version !== 1 || !isFilled(text) || !isFilled(sourceLabel) || !isFilled(messageId)) return null;
  if (messageRole !== undefined && !isRole(messageRole)) return null;
  const place = readPlace(value);
  const hasPlace = ["selectionStart", "selectionEnd", "turn"].some((name) => value[name] !== undefined);
  if (hasPlace && !place) return null;
  return {
    text,
    filePath: sourceLabel,
    sourceType: "agent-history",
    sourceLabel,
    messageId,
    capturedAt: 0,
    ...(messageRole && { messageRole }),
    ...place,
  };
}

const LABEL_CHARACTERS = 25;

export function formatAgentHistoryQuoteLabel({ text, turn }: QuotedSelection): string {
  const words = [...text.replace(/\s+/g, " ").trim()].slice(0, LABEL_CHARACTERS).join("");
  return `${isTurn(turn) ? `第${turn}轮` : "历史引用"}：${words}`;
}

/** Texts that only look like a token don't change. */
export function expandAgentHistoryQuoteTokens(text: string): string {
  return text.replace(TOKEN, (token) => {
    const quote = parseAgentHistoryQuoteToken(token);
    return quote ? buildQuotedBlock(quote) : token;
  });
}

// Blocks

export function buildQuotedBlock(quote: QuotedSelection): string {
  const { sourceType = "file", filePath, sourceLabel = filePath, messageId = "", messageRole = "" } = quote;
  if (sourceType === "file") return writeBlock("quoted_file", [["path", filePath]], quote.text);
  const { turn, selectionStart, selectionEnd } = quote;
  const hasPlace = sourceType === "agent-history" && isTurn(turn) && isOffset(selectionStart) && isOffset(selectionEnd);
  const attributes: [string, string][] = [
    ["source", sourceType],
    ["label", sourceLabel],
    ["message_id", messageId],
    ["role", messageRole],
  ];
  if (hasPlace) {
    attributes.push(
      ["turn", `${turn}`],
      ["selection_start", `${selectionStart}`],
      ["selection_end", `${selectionEnd}`],
    );
  }
  return writeBlock("quoted_context", attributes, quote.text);
}

function writeBlock(tag: string, attributes: [name: string, value: string][], text: string): string {
  const written = attributes.map(([name, value]) => ` ${name}="${escapeValue(value)}"`).join("");
  // A closing tag inside the quoted text would end the block too early.
  const harmless = text.replace(/<\/(quoted_file|quoted_context)>/gi, "</$1_>");
  return `<${tag}${written}>\n${harmless}\n</${tag}>\n\n`;
}

const escapeValue = (value: string) =>
  value.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;").replaceAll('"', "&quot;");

const unescapeValue = (value: string) =>
  value.replaceAll("&quot;", '"').replaceAll("&gt;", ">").replaceAll("&lt;", "<").replaceAll("&amp;", "&");

const FILE_BLOCK = /<quoted_file[^>]*>[\s\S]*?<\/quoted_file>(?:\r?\n)*/g;
const CONTEXT_BLOCK = /<quoted_context[^>]*>[\s\S]*?<\/quoted_context>(?:\r?\n)*/g;

/** Separates the quotes of a sent message, files first, from what the person wrote. */
export function extractQuotedBlocks(message: string): { quotes: QuotedBlockChip[]; text: string } {
  const files = message.match(FILE_BLOCK) ?? [];
  const contexts = message.match(CONTEXT_BLOCK) ?? [];
  const text = trimMessage(message.replace(FILE_BLOCK, "").replace(CONTEXT_BLOCK, ""));
  return {
    quotes: [...files.flatMap(readFileBlock), ...contexts.map(readContextBlock)],
    // A quote within the text has a blank after it.
    text: contexts.length > 0 ? text.replace(/^ /, "") : text,
  };
}

const LEADING_BLOCK = /^<(quoted_file|quoted_context)[^>]*>[\s\S]*?<\/\1>\s*/;

/**
 * Splits a message into the quotes at its beginning and the person's text after them. `blocks` are the quotes as they
 * stand in the message.
 */
export function splitLeadingQuotes(message: string) {
  const quotes: { label: string; text: string }[] = [];
  let text = message;
  for (let [block] = LEADING_BLOCK.exec(text) ?? []; block; [block] = LEADING_BLOCK.exec(text) ?? []) {
    const label = readAttribute(block, "label") ?? readAttribute(block, "path") ?? "";
    quotes.push({ label, text: readQuotedText(block) ?? "" });
    text = text.slice(block.length);
  }
  return { blocks: message.slice(0, message.length - text.length), quotes, text };
}

/**
 * Prepares a sent message for editing: the quote at its beginning is returned separately, those in its text become
 * tokens.
 */
export function reopenQuotes(message: string): { quote?: QuotedSelection; text: string } {
  const [leading = ""] = LEADING_BLOCK.exec(message) ?? [];
  const quote = readQuote(leading);
  const text = (quote ? message.slice(leading.length) : message).replace(CONTEXT_BLOCK, (block) => {
    const quoted = readContextBlock(block).quote;
    return (quoted && encodeAgentHistoryQuoteToken(quoted)) ?? block;
  });
  return { text, ...(quote && { quote }) };
}

function readQuote(block: string): QuotedSelection | undefined {
  const text = readQuotedText(block);
  const path = readAttribute(block, "path");
  if (text === undefined) return undefined;
  if (path !== undefined) return { text, filePath: path, capturedAt: 0 };
  const { sourceType, path: filePath, quote } = readContextBlock(block);
  return sourceType === "scratch-pad" ? { text, filePath, sourceType, sourceLabel: filePath, capturedAt: 0 } : quote;
}

const readQuotedText = (block: string) => />\r?\n([\s\S]*?)\r?\n<\/quoted_(?:file|context)>/.exec(block)?.[1];

function readAttribute(block: string, name: string): string | undefined {
  const value = new RegExp(`${name}="([^"]*)"`).exec(block)?.[1];
  return value === undefined ? undefined : unescapeValue(value);
}

function readNumber(block: string, name: string): number | undefined {
  const digits = new RegExp(`(?<![A-Za-z0-9_])${name}="(\\d+)"`).exec(block)?.[1];
  return digits === undefined ? undefined : Number(digits);
}

function readFileBlock(block: string): QuotedBlockChip[] {
  const path = readAttribute(block, "path");
  if (path === undefined) return [];
  return [{ path, filename: baseName(path), sourceType: "file" }];
}

function readContextBlock(block: string): QuotedBlockChip {
  const label = readAttribute(block, "label") ?? "Agent 历史";
  const sourceType = readAttribute(block, "source") === "scratch-pad" ? "scratch-pad" : "agent-history";
  const quote = sourceType === "agent-history" ? readHistoryQuote(block, label) : undefined;
  return { path: label, filename: label, label, sourceType, ...(quote && { quote }) };
}

function readHistoryQuote(block: string, label: string): QuotedSelection | undefined {
  const messageId = readAttribute(block, "message_id");
  const text = readQuotedText(block);
  if (!isFilled(messageId) || text === undefined) return undefined;
  const role = readAttribute(block, "role");
  const place = readPlace({
    turn: readNumber(block, "turn"),
    selectionStart: readNumber(block, "selection_start"),
    selectionEnd: readNumber(block, "selection_end"),
  });
  return {
    text,
    filePath: label,
    sourceType: "agent-history",
    sourceLabel: label,
    messageId,
    capturedAt: 0,
    ...(isRole(role) && { messageRole: role }),
    ...place,
  };
}
