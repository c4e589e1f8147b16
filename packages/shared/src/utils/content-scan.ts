// Finds the terms of a model's content policy in a request, and the error record that a refused request leaves behind.
// The scan runs before every model request over the whole conversation, so it reads each text once.
import { parseErrorRecord } from "./errors/error-record.ts";

/** Delivered with the model's entry in the cloud's catalogue. */
export interface ContentPolicy {
  version: string | number;
  terms: string[];
}

export interface ContentReview {
  version: ContentPolicy["version"];
  /** At most 20. */
  hits: ContentReviewHit[];
  /** All matches, also those beyond the listed hits. */
  total: number;
}

export interface ContentReviewHit {
  /** Field names and list indexes from the payload's root to the text. */
  path: (string | number)[];
  /** Position in that text, in UTF-16 units. */
  start: number;
  end: number;
  /** The match lies in the field name that ends the path, not in its value. */
  key: boolean;
  /** Index of the first equal term in the policy's list, letter case aside. */
  term_id: number;
}

const MAX_HITS = 20;

export function scanContent(payload: unknown, policy: ContentPolicy): ContentReview {
  const terms = buildTermTree(policy.terms);
  const review: ContentReview = { version: policy.version, hits: [], total: 0 };
  if (terms.next.size === 0) return review;
  const path: (string | number)[] = [];

  const searchText = (text: string, key: boolean): void => {
    for (let start = 0; start < text.length; ) {
      const match = longestMatch(terms, text, start);
      if (!match) {
        start++;
        continue;
      }
      review.total++;
      if (review.hits.length < MAX_HITS) {
        review.hits.push({ path: [...path], start, end: match.end, key, term_id: match.termId });
      }
      start = match.end;
    }
  };

  const walk = (value: unknown): void => {
    if (typeof value === "string") searchText(value, false);
    else if (Array.isArray(value)) {
      for (const [index, item] of value.entries()) {
        path.push(index);
        walk(item);
        path.pop();
      }
    } else if (typeof value === "object" && value !== null) {
      const record = value as Record<string, unknown>;
      const opaque = opaqueFields(record, path);
      for (const name of Object.keys(record)) {
        path.push(name);
        searchText(name, true);
        if (!opaque.includes(name)) walk(record[name]);
        path.pop();
      }
    }
  };

  walk(payload);
  return review;
}

/** Signatures of thinking and image data: large, and without any text of a person. Only at their own place in a request. */
function opaqueFields(record: Record<string, unknown>, path: readonly (string | number)[]): string[] {
  const [messages, message, content, block, source] = path;
  const inBlock =
    messages === "messages" && typeof message === "number" && content === "content" && typeof block === "number";
  if (!inBlock) return [];
  if (path.length === 4) {
    if (record.type === "thinking") return ["signature", "thinkingSignature"];
    if (record.type === "redacted_thinking") return ["data"];
  }
  if (path.length === 5 && source === "source" && record.type === "base64") {
    if (typeof record.media_type === "string" && record.media_type.startsWith("image/")) return ["data"];
  }
  return [];
}

/** One character of a term; terms that begin alike share their first nodes. */
interface TermNode {
  next: Map<number, TermNode>;
  /** The id of the term that ends here. */
  termId?: number;
}

function buildTermTree(terms: readonly string[]): TermNode {
  const root: TermNode = { next: new Map() };
  for (const [termId, term] of terms.entries()) {
    let node = root;
    for (let index = 0; index < term.length; index++) {
      const character = foldCase(term.charCodeAt(index));
      const next = node.next.get(character) ?? { next: new Map() };
      node.next.set(character, next);
      node = next;
    }
    if (node !== root) node.termId ??= termId;
  }
  return root;
}

function longestMatch(root: TermNode, text: string, start: number): { end: number; termId: number } | undefined {
  let longest: { end: number; termId: number } | undefined;
  let node = root.next.get(foldCase(text.charCodeAt(start)));
  for (let end = start + 1; node; end++) {
    if (node.termId !== undefined) longest = { end, termId: node.termId };
    if (end === text.length) break;
    node = node.next.get(foldCase(text.charCodeAt(end)));
  }
  return longest;
}

const folded = new Uint16Array(0x10000);

/**
 * Ignores case for each UTF-16 unit separately. Converting the whole text could change its length, and so shift the
 * positions.
 */
function foldCase(unit: number): number {
  const known = folded[unit]!;
  if (known !== 0) return known;
  const upper = String.fromCharCode(unit).toUpperCase();
  // A letter outside ASCII never becomes an ASCII one, as in regular expressions with the flag "i".
  const usable = upper.length === 1 && (unit < 0x80 || upper.charCodeAt(0) >= 0x80);
  const result = usable ? upper.charCodeAt(0) : unit;
  folded[unit] = result;
  return result;
}

// --- Refused requests --------------------------------------------------------------------------------------------------

export type ContentErrorCode =
  "MODEL_CONTENT_REVIEW_REQUIRED" | "MODEL_UPSTREAM_CONTENT_REJECTED" | "MODEL_UPSTREAM_AUTH_FAILED";

const CONTENT_ERROR_CODES: readonly unknown[] = [
  "MODEL_CONTENT_REVIEW_REQUIRED",
  "MODEL_UPSTREAM_CONTENT_REJECTED",
  "MODEL_UPSTREAM_AUTH_FAILED",
] satisfies ContentErrorCode[];

export interface ContentError {
  code: ContentErrorCode;
  content_review?: ContentReview;
  request_id?: string;
  [field: string]: unknown;
}

export function parseContentError(text: string): ContentError | undefined {
  const record = parseErrorRecord(text);
  return CONTENT_ERROR_CODES.includes(record?.code) ? (record as ContentError & typeof record) : undefined;
}
