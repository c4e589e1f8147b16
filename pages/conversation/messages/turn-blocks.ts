// The parts of a turn: its steps, its answer, and the error that has ended it. The steps of delegated agents are
// grouped by the call that has started them.
import type {
  ContentBlock,
  SDKAssistantMessage,
  SDKMessage,
  ToolUseBlock,
} from "@velmora/shared/types/agent-message.ts";
import { largestWindow } from "../../rules/stream-events.ts";
import type { AssistantTurn } from "./agent-turn.ts";
import { expandThinkTags, getContentBlocks } from "./message-text.ts";
import { isTaskCall } from "./task-list.ts";
import { collectToolReports } from "./tool-results.ts";

const PARENT_TOOLS = ["Agent", "Task", "codemode"];

export function isParentCall(block: ContentBlock): block is ToolUseBlock {
  return block.type === "tool_use" && PARENT_TOOLS.includes(block.name);
}

export interface TurnBlocks {
  /** The blocks of the agent itself, not of delegated ones. */
  blocks: ContentBlock[];
  /** The blocks that belong to a call, by its id. */
  children: Map<string, ContentBlock[]>;
  /** The message with the turn's error. */
  failure?: SDKAssistantMessage;
}

export function collectTurnBlocks(turn: AssistantTurn): TurnBlocks {
  const collected: { block: ContentBlock; parentId: string | null }[] = [];
  let failure: SDKAssistantMessage | undefined;
  for (const message of turn.assistantMessages) {
    if (message.error) {
      failure = message;
      // The content of this message only repeats the error.
      if (typeof message._errorCode === "string") continue;
    }
    for (const block of expandThinkTags(getContentBlocks(message))) {
      collected.push({ block, parentId: message.parent_tool_use_id });
    }
  }
  const children = new Map<string, ContentBlock[]>();
  for (const { block } of collected) if (isParentCall(block)) children.set(block.id, []);
  const blocks: ContentBlock[] = [];
  for (const { block, parentId } of collected) {
    const siblings = (parentId && children.get(parentId)) || blocks;
    siblings.push(block);
  }
  return { blocks, children, ...(failure && { failure }) };
}

export interface IndexedBlock {
  block: ContentBlock;
  /** The index in the turn's own blocks. */
  index: number;
}

export type TurnSegment = { type: "process-group"; items: IndexedBlock[] } | { type: "block"; item: IndexedBlock };

const ASKING_TOOLS = ["AskUserQuestion", "ExitPlanMode"];

/** Returns the calls that the person had to approve. */
export function collectAskedCalls(messages: SDKMessage[]): ReadonlySet<string> {
  return new Set(
    messages.flatMap((message) =>
      message.type === "user" && message._wasAsked
        ? getContentBlocks(message).flatMap((block) => (block.type === "tool_result" ? [block.tool_use_id] : []))
        : [],
    ),
  );
}

/** Returns the agent's questions that the person has answered. */
export function collectAnsweredQuestions(messages: SDKMessage[]): ReadonlySet<string> {
  const { results } = collectToolReports(messages);
  return new Set([...results].flatMap(([id, { answers }]) => (answers ? [id] : [])));
}

/** Whether the turn has ended with a question to the person that nobody has answered. */
export function endsWithQuestion({ assistantMessages, turnMessages }: AssistantTurn): boolean {
  const own = assistantMessages.filter((message) => !message.parent_tool_use_id);
  const last = own.flatMap(getContentBlocks).findLast(({ type }) => type === "tool_use");
  if (last?.type !== "tool_use" || !ASKING_TOOLS.includes(last.name)) return false;
  const result = collectToolReports(turnMessages).results.get(last.id);
  return !result || (result.isError && !result.answers);
}

/**
 * Groups the steps of a turn. Texts after the last step are the answer. Some models write the answer first and then
 * call a tool: if the turn is over and no text has followed, that text is the answer. A text directly before a question
 * to the person explains it, so it is shown between the groups, as is a question with its answer.
 */
export function segmentTurnBlocks(
  blocks: ContentBlock[],
  isOver = false,
  askedCalls: ReadonlySet<string> = new Set(),
  answeredQuestions: ReadonlySet<string> = new Set(),
): TurnSegment[] {
  const items = blocks.map((block, index) => ({ block, index })).filter(({ block }) => !isTaskCall(block));
  const explanations = findExplanations(items, askedCalls);
  const stepsEnd = items.findLastIndex(({ block }) => block.type !== "text") + 1;
  const lastSaid = items.findLastIndex(({ block }) => block.type === "text" && block.text.trim() !== "");
  const isSaidBefore = isOver && lastSaid >= 0 && lastSaid < stepsEnd && !explanations.has(items[lastSaid]!);
  const start = items.findLastIndex(({ block }, at) => at < lastSaid && block.type !== "text") + 1;
  const answer = isSaidBefore ? items.slice(start, lastSaid + 1) : items.slice(stepsEnd);
  const segments: TurnSegment[] = [];
  for (const item of items) {
    const last = segments.at(-1);
    if (answer.includes(item)) continue;
    const isAnswered = item.block.type === "tool_use" && answeredQuestions.has(item.block.id);
    if (explanations.has(item) || isAnswered) segments.push({ type: "block", item });
    else if (last?.type === "process-group") last.items.push(item);
    else segments.push({ type: "process-group", items: [item] });
  }
  return [...segments, ...answer.map((item) => ({ type: "block" as const, item }))];
}

function findExplanations(items: IndexedBlock[], askedCalls: ReadonlySet<string>): ReadonlySet<IndexedBlock> {
  const isAsking = ({ block }: IndexedBlock) =>
    block.type === "tool_use" && (ASKING_TOOLS.includes(block.name) || askedCalls.has(block.id));
  const found = new Set<IndexedBlock>();
  /** Whether the next tool call asks the person something. */
  let isBeforeAsking = false;
  for (const item of items.toReversed()) {
    if (item.block.type === "tool_use") isBeforeAsking = isAsking(item);
    else if (item.block.type === "text" && isBeforeAsking && item.block.text.trim()) found.add(item);
  }
  return found;
}

/** Returns the text of the answer, as it is copied. */
export function joinTexts(blocks: ContentBlock[]): string {
  return blocks.flatMap((block) => (block.type === "text" && block.text ? [block.text] : [])).join("\n\n");
}

// Duration and usage

export interface TurnUsage {
  inputTokens: number;
  outputTokens: number;
  cacheReadTokens?: number;
  cacheCreationTokens?: number;
  costUsd?: number;
  contextWindow?: number;
}

export function readTurnUsage(messages: SDKMessage[]): { durationMs?: number; usage?: TurnUsage } {
  const results = messages.filter((message) => message.type === "result");
  // A paused run reports its result twice. The second result contains the whole time.
  const result = results.find(({ subtype }) => subtype !== "paused") ?? results.at(-1);
  const stop = messages.find((message) => message.type === "system" && message.subtype === "stopped");
  const { _durationMs: durationMs } = (result ?? stop ?? {}) as { _durationMs?: number };
  const duration = typeof durationMs === "number" ? { durationMs } : {};
  if (!result?.usage) return duration;
  const { input_tokens, output_tokens, cache_read_input_tokens, cache_creation_input_tokens } = result.usage;
  return {
    ...duration,
    usage: {
      inputTokens: input_tokens + (cache_read_input_tokens ?? 0) + (cache_creation_input_tokens ?? 0),
      outputTokens: output_tokens,
      cacheReadTokens: cache_read_input_tokens,
      cacheCreationTokens: cache_creation_input_tokens,
      costUsd: result.total_cost_usd,
      contextWindow: largestWindow(result),
    },
  };
}
