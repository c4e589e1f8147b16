// The results of tool calls, by the ids of the calls. A result may arrive in a later turn than its call.
import type {
  SDKMessage,
  SDKSystemMessage,
  SDKUserMessage,
  ToolUseBlock,
} from "@velmora/shared/types/agent-message.ts";
import type { WrittenFile } from "@velmora/shared/types/files.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { type GeneratedImage, readImageMarkers, withoutImageMarkers } from "@velmora/shared/utils/generated-images.ts";
import {
  exitCodeOf,
  HALTED,
  isHalted,
  MCP_FAILURE,
  PLAN_APPROVED,
  wishForPlan,
} from "@velmora/shared/utils/tool-results.ts";
import { createContext, use, useMemo, useRef } from "react";
import { sameMap } from "../../state/collections.ts";
import { getContentBlocks } from "./message-text.ts";

export interface ToolResult {
  /** Undefined if there is no text. */
  text?: string;
  /** The saved pictures that are named in the text. */
  images?: GeneratedImage[];
  isError: boolean;
  durationMs?: number;
  /** The file's previous content, if the call has replaced it. */
  textBefore?: string;
  /** What the person has answered to each of the agent's questions. */
  answers?: Record<string, string>;
}

/**
 * Returns false for calls that the person has refused or interrupted, and for commands that ended by themselves. If
 * the person requests changes to a plan, the call also returns an error, which doesn't count.
 */
export function hasFailed(call: ToolUseBlock, result: ToolResult | undefined): boolean {
  if (!result?.isError || call.name === "ExitPlanMode") return false;
  return !isHalted(result.text ?? "") && exitCodeOf(result.text ?? "") === undefined;
}

/** What a delegated agent has used. This is reported separately from its result. */
export interface SubagentUsage {
  durationMs: number;
  totalTokens: number;
  toolUses: number;
}

/** The keys are the ids of the tool calls. */
export interface ToolReports {
  results: Map<string, ToolResult>;
  usages: Map<string, SubagentUsage>;
}

/** If there are several reports about a call, the first one counts. */
export function collectToolReports(messages: SDKMessage[]): ToolReports {
  const results = new Map<string, ToolResult>();
  const usages = new Map<string, SubagentUsage>();
  for (const message of messages) {
    if (message.type === "user") {
      for (const [id, result] of readResults(message)) if (!results.has(id)) results.set(id, result);
    } else if (message.type === "system" && message.subtype === "task_notification" && message.tool_use_id) {
      const usage = readUsage(message);
      if (usage && !usages.has(message.tool_use_id)) usages.set(message.tool_use_id, usage);
    }
  }
  return { results, usages };
}

/** The result of calls that hadn't begun when the run was stopped. They have neither succeeded nor failed. */
const NEVER_BEGUN = "Operation aborted";

const readResults = oncePerMessage((message: SDKUserMessage) =>
  getContentBlocks(message).flatMap((block): [string, ToolResult][] => {
    if (block.type !== "tool_result") return [];
    const text = textOfResult(block.content);
    if (text === NEVER_BEGUN && message.tool_duration_ms === undefined) {
      return [[block.tool_use_id, { text: HALTED.aborted, isError: true }]];
    }
    const isError = block.is_error === true || text?.startsWith(MCP_FAILURE) === true;
    const { writtenFile, answers } = (message.tool_use_result ?? {}) as Pick<ToolResult, "answers"> & {
      writtenFile?: WrittenFile;
    };
    const said = readPlanAnswer(text) ?? answers;
    const details = { durationMs: message.tool_duration_ms, textBefore: writtenFile?.textBefore, answers: said };
    return [[block.tool_use_id, { ...takeOutImages(text), isError, ...details }]];
  }),
);

function readPlanAnswer(result = ""): ToolResult["answers"] {
  const wish = wishForPlan(result)?.replace(/^：/, "");
  if (wish) return { 对计划的修改意见: wish };
  if (result.startsWith(PLAN_APPROVED)) return { 提交的计划: "已批准" };
  return result.startsWith(HALTED.planRefused) ? { 提交的计划: "没有批准" } : undefined;
}

const readUsage = oncePerMessage(({ usage }: SDKSystemMessage): SubagentUsage | undefined => {
  if (!usage) return undefined;
  const { duration_ms: durationMs = 0, total_tokens: totalTokens = 0, tool_uses: toolUses = 0 } = usage;
  return { durationMs, totalTokens, toolUses };
});

/** Always returns the same object for the same message, so that components notice that nothing has changed. */
function oncePerMessage<Message extends SDKMessage, Value>(read: (message: Message) => Value) {
  const known = new WeakMap<Message, { value: Value }>();
  return (message: Message): Value => {
    const entry = known.get(message) ?? { value: read(message) };
    known.set(message, entry);
    return entry.value;
  };
}

function takeOutImages(text: string | undefined): Pick<ToolResult, "text" | "images"> {
  const images = readImageMarkers(text ?? "");
  return text && images.length > 0 ? { text: withoutImageMarkers(text), images } : { text };
}

function textOfResult(content: unknown): string | undefined {
  if (typeof content === "string") return content;
  if (!Array.isArray(content)) return undefined;
  return contentTexts(content).join("\n");
}

/** The reports about the stored messages, then those about the live ones. */
const ToolReportsContext = createContext<readonly ToolReports[]>([]);
export const ToolReportsProvider = ToolReportsContext.Provider;

/** Returns the value for the provider. While a run is streamed, only the live messages are read again. */
export function useToolReports(stored: SDKMessage[], live: SDKMessage[]): readonly ToolReports[] {
  const ofStored = useSteadyReports(stored);
  const ofLive = useSteadyReports(live);
  return useMemo(() => [ofStored, ofLive], [ofStored, ofLive]);
}

/** Returns the same object until another call has a result, so that other messages don't cause a new rendering. */
function useSteadyReports(messages: SDKMessage[]): ToolReports {
  const reports = useMemo(() => collectToolReports(messages), [messages]);
  const last = useRef(reports);
  if (!sameReports(last.current, reports)) last.current = reports;
  return last.current;
}

function sameReports(a: ToolReports, b: ToolReports): boolean {
  return sameMap(a.results, b.results) && sameMap(a.usages, b.usages);
}

export type FindToolResult = (toolUseId: string) => ToolResult | undefined;

/** Components that use this are rendered again whenever another call has a result. */
export function useToolResults(): FindToolResult {
  const lists = use(ToolReportsContext);
  return (id) => lists.find(({ results }) => results.has(id))?.results.get(id);
}

export function useSubagentUsage(toolUseId: string): SubagentUsage | undefined {
  return use(ToolReportsContext)
    .find(({ usages }) => usages.has(toolUseId))
    ?.usages.get(toolUseId);
}
