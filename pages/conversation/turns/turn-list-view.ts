// Converts the messages of a session to the content of its message list: the finished and the live turns, and the texts
// for the rail and the banner.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { useMemo, useRef } from "react";
import type { SessionOutlineItem } from "../../rules/session-outline.ts";
import { withoutMarkdown } from "../../rules/without-markdown.ts";
import { type AgentTurn, getTurnPreview, withoutCompactions } from "../messages/agent-turn.ts";
import { endingOf } from "../messages/ending.ts";
import {
  getContentBlocks,
  getMessageText,
  isWorkflowResultText,
  stripWorkflowResultMarker,
} from "../messages/message-text.ts";
import { getMessageKey } from "../messages/row-keys.ts";
import { collectAskedCalls, collectTurnBlocks, joinTexts, segmentTurnBlocks } from "../messages/turn-blocks.ts";
import {
  collectLiveTurns,
  EMPTY_GROUPING_CACHE,
  groupTurnsIncrementally,
  reuseEqualTurns,
} from "../messages/turn-cache.ts";
import { parseUserMessageText } from "../messages/user-message-text.ts";
import type { StickyMessage } from "./sticky-user-banner.tsx";

export interface ListedTurns {
  /** Finished turns, which can't change any more. The array stays the same object while another turn grows. */
  settled: AgentTurn[];
  live: AgentTurn[];
}

interface ListedTurnsInput {
  messages: SDKMessage[];
  liveMessages: SDKMessage[];
  modelId?: string;
  isRunning: boolean;
  startedAt?: number;
}

export function useListedTurns(input: ListedTurnsInput): ListedTurns {
  const { messages, liveMessages, modelId, isRunning, startedAt } = input;
  const cache = useRef(EMPTY_GROUPING_CACHE);
  const shown = useRef<AgentTurn[]>([]);
  const previous = useRef<AgentTurn[]>([]);
  return useMemo(() => {
    const grouped = groupTurnsIncrementally(messages, modelId, isRunning, cache.current);
    cache.current = grouped.cache;
    shown.current = reuseEqualTurns(shown.current, withoutCompactions(grouped.groups));
    const liveTurns = collectLiveTurns(shown.current, liveMessages, isRunning, startedAt);
    const visible = shown.current.filter((turn) => !isHidden(turn, liveTurns.has(turn)));
    const firstLive = visible.findIndex((turn) => liveTurns.has(turn));
    const settled = firstLive < 0 ? visible : visible.slice(0, firstLive);
    const isSame =
      settled.length === previous.current.length && settled.every((turn, i) => turn === previous.current[i]);
    if (!isSame) previous.current = settled;
    return { settled: previous.current, live: firstLive < 0 ? [] : visible.slice(firstLive) };
  }, [messages, liveMessages, modelId, isRunning, startedAt]);
}

/** A live answer is hidden until it has some content. */
function isHidden(turn: AgentTurn, isLive: boolean): boolean {
  if (turn.type === "user") return getMessageText(turn.message)?.trim() === "/compact";
  return turn.type === "assistant-turn" && isLive && !turn.assistantMessages.some(hasVisibleContent);
}

export function hasVisibleContent(message: SDKMessage): boolean {
  if (message.type !== "assistant") return false;
  if (message.error) return true;
  return getContentBlocks(message).some((block) => {
    if (block.type === "text") return block.text !== "";
    return block.type !== "thinking" || block.thinking !== "";
  });
}

export interface TurnOutline {
  railItems: SessionOutlineItem[];
  stickyMessages: StickyMessage[];
}

/** Only computed again when turns are added or removed and when a run ends, not while a turn grows. */
export function useTurnOutline({ settled, live }: ListedTurns, isRunning: boolean, avatar: string): TurnOutline {
  const turns = [...settled, ...live];
  const keys = turns.map(getMessageKey).join("\n");
  // biome-ignore lint/correctness/useExhaustiveDependencies: the keys change if there are other turns
  return useMemo(
    () => ({
      railItems: turns.map((turn) => toRailItem(turn, avatar)),
      stickyMessages: turns.flatMap((turn) => {
        const said = turn.type === "user" ? getMessageText(turn.message) : undefined;
        // That a workflow has ended is told by the program.
        if (said == null || isWorkflowResultText(said)) return [];
        const { text, files } = parseUserMessageText(stripWorkflowResultMarker(said));
        return [{ id: getMessageKey(turn), text, attachments: files }];
      }),
    }),
    [keys, isRunning, avatar],
  );
}

/** The visible texts of the turns, without the steps in collapsed groups. */
export const readTurnTexts = ({ settled, live }: ListedTurns): ReadonlyMap<string, string> =>
  new Map([...settled, ...live].map((turn) => [getMessageKey(turn), readTurnText(turn)]));

function readTurnText(turn: AgentTurn): string {
  if (turn.type === "system") return getTurnPreview(turn);
  if (turn.type === "user")
    return parseUserMessageText(stripWorkflowResultMarker(getMessageText(turn.message) ?? "")).text;
  const { blocks } = collectTurnBlocks(turn);
  const segments = segmentTurnBlocks(blocks, endingOf(turn) === "whole", collectAskedCalls(turn.turnMessages));
  // Marks may be in the middle of a word.
  return withoutMarkdown(
    joinTexts(segments.flatMap((segment) => (segment.type === "block" ? segment.item.block : []))),
  );
}

function toRailItem(turn: AgentTurn, avatar: string): SessionOutlineItem {
  const item = { id: getMessageKey(turn), preview: getTurnPreview(turn) };
  switch (turn.type) {
    case "user":
      return { ...item, role: "user", avatar };
    case "system":
      return { ...item, role: "status" };
    case "assistant-turn":
      return { ...item, role: "assistant", model: turn.model };
  }
}
