// The tokens that the composer writes into a text for its chips. For the model, names stand in their places, and lists
// beside the text say more; whoever shows the text makes them chips again.
import { trimMessage } from "./user-message.ts";

export const MENTION_KINDS = ["file", "skill", "mcp", "session", "todo", "calendar_event", "agent"] as const;
export type MentionKind = (typeof MENTION_KINDS)[number];

/** Punctuation that ends an address or a label in Chinese text. */
export const FULL_WIDTH_MARKS = "，。！？；：、（）【】《》“”‘’";

const PERCENT_ESCAPE = /%[0-9a-f]{2}/i;

export function hasPercentEscape(text: string): boolean {
  return PERCENT_ESCAPE.test(text);
}

/** A malformed escape leaves the text as it stands. */
export function decodePercent(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

const NAME = `[^\\s\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}${FULL_WIDTH_MARKS}]+`;
const LABELLED_ID = `([A-Za-z0-9-]+)(?:(?:~|::)(${NAME}))?`;

interface TokenRule {
  kind: MentionKind;
  prefix: string;
  /** One group for the value, and one for the label where there may be one. */
  value: string;
  /** What a chip without a label of its own says. */
  name: (value: string) => string;
}

const RULES: readonly TokenRule[] = [
  { kind: "file", prefix: "@file:", value: `(${NAME})`, name: fileName },
  { kind: "skill", prefix: "/skill:", value: "(\\S+)", name: decodePercent },
  { kind: "mcp", prefix: "#mcp:", value: "(\\S+)", name: decodePercent },
  { kind: "session", prefix: "&session:", value: LABELLED_ID, name: (id) => `工作 ${id.slice(0, 8)}` },
  { kind: "todo", prefix: "&todo:", value: LABELLED_ID, name: (id) => `Todo ${id.slice(0, 8)}` },
  { kind: "calendar_event", prefix: "&calendar_event:", value: LABELLED_ID, name: (id) => `日程 ${id.slice(0, 8)}` },
  { kind: "agent", prefix: "&agent:", value: LABELLED_ID, name: () => "专员" },
];

const PATTERNS = RULES.map((rule) => ({ ...rule, pattern: new RegExp(rule.prefix + rule.value, "uy") }));
const ANY_PREFIX = new RegExp(RULES.map(({ prefix }) => prefix).join("|"), "g");

function fileName(path: string): string {
  const decoded = decodePercent(path);
  return decoded.split(/[/\\]/).at(-1) || decoded;
}

interface Token {
  kind: MentionKind;
  value: string;
  label: string;
  /** All that follows the prefix, as it stands in the text. */
  raw: string;
  start: number;
  end: number;
}

function findTokens(text: string): Token[] {
  const tokens: Token[] = [];
  for (const { 0: prefix, index } of text.matchAll(ANY_PREFIX)) {
    if (index < (tokens.at(-1)?.end ?? 0)) continue;
    const { kind, name, pattern } = PATTERNS.find((rule) => rule.prefix === prefix)!;
    pattern.lastIndex = index;
    const [token, value, label] = pattern.exec(text) ?? [];
    if (!token || !value) continue;
    tokens.push({
      kind,
      value,
      label: label ? decodePercent(label) : name(value),
      raw: token.slice(prefix.length),
      start: index,
      end: index + token.length,
    });
  }
  return tokens;
}

export interface MentionTokens {
  /**
   * The text for the core: files are in it with their paths as they are, sessions and specialists as tokens, since only
   * the core knows their names (`nameReferences`).
   */
  cleanedText: string;
  mentionedSkills: string[];
  mentionedMcpServers: string[];
  mentionedSessionIds: string[];
  mentionedTodoIds: string[];
  mentionedCalendarEventIds: string[];
  /** Each once. */
  mentionedAgentIds: string[];
}

export function extractMentionTokens(text: string): MentionTokens {
  const tokens = findTokens(text);
  const valuesOf = (kind: MentionKind) => tokens.flatMap((token) => (token.kind === kind ? [token.value] : []));
  const cleaned = replaceTokens(text, tokens, (token) => {
    if (token.kind === "file") return sayFile(token);
    return token.kind === "session" || token.kind === "agent" ? text.slice(token.start, token.end) : "";
  });
  return {
    // Only what the person has indented stays so, not what stood behind a chip.
    cleanedText: /^\s/.test(text) ? trimMessage(cleaned) : cleaned.trim(),
    mentionedSkills: valuesOf("skill"),
    mentionedMcpServers: valuesOf("mcp"),
    mentionedSessionIds: valuesOf("session"),
    mentionedTodoIds: valuesOf("todo"),
    mentionedCalendarEventIds: valuesOf("calendar_event"),
    mentionedAgentIds: [...new Set(valuesOf("agent"))],
  };
}

/** Gives the title of a session. */
export type TitleOf = (sessionId: string) => string | undefined;

/**
 * The message for the model, out of what the core was given: sessions and specialists have their names in the sentence.
 */
export function nameReferences(text: string, titleOf: TitleOf): string {
  return replaceTokens(
    text,
    findTokens(text),
    (token) => nameReference(token, titleOf) ?? text.slice(token.start, token.end),
  );
}

/** An earlier message for the model, as the transcript has it: the same, and files are named by their paths. */
export function tellMentions(text: string, titleOf: TitleOf): string {
  return replaceTokens(text, findTokens(text), (token) => {
    if (token.kind === "file") return sayFile(token);
    return nameReference(token, titleOf) ?? text.slice(token.start, token.end);
  });
}

function nameReference({ kind, value, label }: Token, titleOf: TitleOf): string | undefined {
  if (kind === "agent") return `@${label}`;
  return kind === "session" ? `「${titleOf(value) ?? label}」` : undefined;
}

/** The text for people where chips can't be shown: each token becomes a name. */
export function nameMentions(text: string, titleOf?: TitleOf): string {
  return replaceTokens(text, findTokens(text), ({ kind, value, label }) => {
    if (kind === "file" || kind === "agent") return `@${label}`;
    return (kind === "session" && titleOf?.(value)) || label;
  });
}

const sayFile = ({ value }: Token) => `@file:${decodePercent(value)}`;

function replaceTokens(text: string, tokens: Token[], write: (token: Token) => string): string {
  let written = "";
  let end = 0;
  for (const token of tokens) {
    written += text.slice(end, token.start) + write(token);
    end = token.end;
  }
  return written + text.slice(end);
}

export interface MentionReference {
  type: "reference";
  referenceType: MentionKind;
  id: string;
  label: string;
  /** The id, with everything else that the token says. */
  raw: string;
}

export type MentionSegment = { type: "text"; value: string } | MentionReference;

/** The text as it is shown: plain runs, and a chip for each token. */
export function splitMentionSegments(text: string): MentionSegment[] {
  const segments: MentionSegment[] = [];
  let end = 0;
  for (const { kind, value, label, raw, start, end: next } of findTokens(text)) {
    if (start > end) segments.push({ type: "text", value: text.slice(end, start) });
    segments.push({ type: "reference", referenceType: kind, id: value, label, raw });
    end = next;
  }
  if (end < text.length || segments.length === 0) segments.push({ type: "text", value: text.slice(end) });
  return segments;
}
