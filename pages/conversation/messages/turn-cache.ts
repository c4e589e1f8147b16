// Groups the messages of a growing conversation. While a run is streamed, only the messages after the last instruction
// are grouped again. Items whose content is the same stay the same objects, so that their rows aren't rendered again.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { sameList } from "../../state/collections.ts";
import { type AgentTurn, groupMessagesIntoTurns } from "./agent-turn.ts";
import { isRealUserMessage } from "./message-text.ts";

export interface GroupingCache {
  prefixLength: number;
  prefixMessages: SDKMessage[];
  prefixGroups: AgentTurn[];
  previousGroups: AgentTurn[];
  sessionModelId?: string;
}

export const EMPTY_GROUPING_CACHE: GroupingCache = {
  prefixLength: 0,
  prefixMessages: [],
  prefixGroups: [],
  previousGroups: [],
};

export function groupTurnsIncrementally(
  messages: SDKMessage[],
  sessionModelId: string | undefined,
  isStreaming: boolean,
  cache: GroupingCache,
): { groups: AgentTurn[]; cache: GroupingCache } {
  const split = isStreaming ? messages.findLastIndex(isRealUserMessage) : 0;
  if (split <= 0) {
    const groups = reuseEqualTurns(cache.previousGroups, groupMessagesIntoTurns(messages, sessionModelId));
    return { groups, cache: { ...EMPTY_GROUPING_CACHE, previousGroups: groups, sessionModelId } };
  }
  const isPrefixKnown =
    cache.prefixLength === split &&
    cache.sessionModelId === sessionModelId &&
    cache.prefixMessages.every((message, index) => message === messages[index]);
  const prefixMessages = isPrefixKnown ? cache.prefixMessages : messages.slice(0, split);
  const prefixGroups = isPrefixKnown ? cache.prefixGroups : groupMessagesIntoTurns(prefixMessages, sessionModelId);
  const tailGroups = groupMessagesIntoTurns(messages.slice(split), sessionModelId);
  const groups = reuseEqualTurns(cache.previousGroups, [...prefixGroups, ...tailGroups]);
  return {
    groups,
    cache: { prefixLength: split, prefixMessages, prefixGroups, previousGroups: groups, sessionModelId },
  };
}

export function reuseEqualTurns(previous: AgentTurn[], next: AgentTurn[]): AgentTurn[] {
  const groups = next.map((item, index) => {
    const known = previous[index];
    return known && (known === item || turnItemsEqual(known, item)) ? known : item;
  });
  return sameList(previous, groups) ? previous : groups;
}

export function turnItemsEqual(a: AgentTurn, b: AgentTurn): boolean {
  if (a.type === "user" && b.type === "user") return a.message === b.message && a.isStopped === b.isStopped;
  if (a.type === "system" && b.type === "system") {
    return a.message === b.message && a.identityMessage === b.identityMessage;
  }
  return (
    a.type === "assistant-turn" &&
    b.type === "assistant-turn" &&
    a.inputMessage === b.inputMessage &&
    a.model === b.model &&
    a.createdAt === b.createdAt &&
    a.startsAfterWake === b.startsAfterWake &&
    a.interruptedAfterMs === b.interruptedAfterMs &&
    sameList(a.assistantMessages, b.assistantMessages) &&
    sameList(a.turnMessages, b.turnMessages)
  );
}

const NO_TURNS: ReadonlySet<AgentTurn> = new Set();

/** Returns the items that the current run is still writing. */
export function collectLiveTurns(
  items: AgentTurn[],
  liveMessages: SDKMessage[],
  isStreaming: boolean,
  runStartedAt?: number,
): ReadonlySet<AgentTurn> {
  if (!isStreaming || liveMessages.length === 0) return NO_TURNS;
  const ofRun =
    runStartedAt === undefined
      ? liveMessages
      : liveMessages.filter((message) => message._velmoraLiveRunStartedAt === runStartedAt);
  // After a compaction that followed a complete turn, all earlier items are finished. After a compaction within a turn,
  // the agent continues this turn.
  const compaction = ofRun.findLastIndex((message) => message.type === "system" && message.afterCompletedTurn);
  const counted = new Set(ofRun.slice(compaction + 1));
  const isLive = (item: AgentTurn) =>
    item.type === "assistant-turn"
      ? item.assistantMessages.some((message) => counted.has(message))
      : counted.has(item.message);
  return new Set(items.filter(isLive));
}
