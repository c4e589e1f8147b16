// Which turns the rail beside a conversation shows, and where the list scrolls to for each of them.
import type { SessionOutlineItem } from "../../rules/session-outline.ts";
import type { TextPiece } from "../marked-text.tsx";

/** An entry of the list. Its message's element has the id as "data-message-id". */
export type NavigationRailItem = SessionOutlineItem;

/** A question and everything that follows it until the next one. */
export interface RailTurn extends NavigationRailItem {
  messageIds: string[];
  /** The start of the answer. */
  replyPreview: string;
}

const REPLY_LENGTH = 400;

/** Entries before the first question don't belong to a turn. */
export function groupRailItemsIntoTurns(items: readonly NavigationRailItem[]): RailTurn[] {
  const turns: RailTurn[] = [];
  for (const item of items) {
    const turn = turns.at(-1);
    if (item.role === "user") {
      turns.push({ ...item, messageIds: [item.id], replyPreview: "" });
    } else if (turn) {
      turn.messageIds.push(item.id);
      if (item.role === "assistant" && item.preview.trim()) {
        turn.replyPreview = [turn.replyPreview, item.preview].filter(Boolean).join("\n").slice(0, REPLY_LENGTH);
      }
    }
  }
  return turns;
}

export type RailSide = "left" | "right";

/** On the left, each entry is a turn, on the right a single message. */
export function listRailEntries(items: readonly NavigationRailItem[], side: RailSide): RailTurn[] {
  if (side === "left") return groupRailItemsIntoTurns(items);
  return items.map((item) => ({ ...item, messageIds: [item.id], replyPreview: "" }));
}

export interface RailSegment {
  turns: readonly RailTurn[];
  /** The turn to which a click scrolls. */
  target: RailTurn;
}

/** Returns one segment for each turn, but not more than the maximum. The last segment leads to the last turn. */
export function buildRailSegments(turns: readonly RailTurn[], maximum: number): RailSegment[] {
  const count = Math.min(turns.length, maximum);
  const cut = (index: number) => Math.floor((index * turns.length) / count);
  return Array.from({ length: count }, (_, index) => {
    const covered = turns.slice(cut(index), cut(index + 1));
    return { turns: covered, target: index === count - 1 ? turns.at(-1)! : covered[0]! };
  });
}

const LONGEST_CONVERSATION = 20;

/** There is only enough space for the answer if the question and the conversation are short. */
export function shouldShowReplyPreview(question: string, turnCount: number): boolean {
  const isShort = question.trim().length <= 120 && question.split("\n").length <= 3;
  return turnCount <= LONGEST_CONVERSATION && isShort;
}

interface ScrollGeometry {
  scrollTop: number;
  scrollHeight: number;
  viewportHeight: number;
  /** The list's upper edge in the window. `targetTop` is measured in the same way. */
  containerTop: number;
  targetTop: number;
}

const SPACE_ABOVE = 32;

/** Returns the scroll position at which the target is a little below the list's upper edge. */
export function computeScrollTarget(geometry: ScrollGeometry): number {
  const { scrollTop, scrollHeight, viewportHeight, containerTop, targetTop } = geometry;
  const wanted = targetTop - containerTop + scrollTop - SPACE_ABOVE;
  return Math.max(0, Math.min(wanted, scrollHeight - viewportHeight));
}

const EXCERPT_START = 30;
const EXCERPT_LENGTH = 200;

/** Returns the messages that contain the query, each with the text around the first match. */
export function findMessages(
  items: readonly NavigationRailItem[],
  texts: ReadonlyMap<string, string>,
  query: string,
): RailTurn[] {
  const wanted = query.trim().toLowerCase();
  return items.flatMap((item) => {
    const text = texts.get(item.id) ?? item.preview;
    const at = text.toLowerCase().indexOf(wanted);
    if (at < 0) return [];
    const start = Math.max(0, at - EXCERPT_START);
    const preview = (start > 0 ? "…" : "") + text.slice(start, start + EXCERPT_LENGTH);
    return [{ ...item, preview, messageIds: [item.id], replyPreview: "" }];
  });
}

/** Splits the text at the matches of the query. */
export function splitAtMatches(text: string, query: string): TextPiece[] {
  if (!query.trim()) return [{ text, isMatch: false }];
  const literal = query.trim().replace(/[.*+?^${}()|[\]\\]/g, "\\$&");
  return text
    .split(new RegExp(`(${literal})`, "gi"))
    .map((piece, index) => ({ text: piece, isMatch: index % 2 === 1 }))
    .filter((piece) => piece.text);
}
