// What came back from each tool call. A result may arrive in a later turn than its call, so calls look it up here, by
// id.
import type {
  SDKMessage,
  SDKSystemMessage,
  SDKUserMessage,
  ToolUseBlock,
} from "@velmora/shared/types/agent-message.ts";
import type { WrittenFile } from "@velmora/shared/types/files.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { type GeneratedImage, readImageMarkers, withoutImageMarkers } from "@velmora/shared/utils/generated-images.ts";
import { isHalted, MCP_FAILURE } from "@velmora/shared/utils/tool-results.ts";
import { createContext, use, useMemo, useRef } from "react";
import { sameMap } from "../../../state/collections.ts";
import { getContentBlocks } from "./message-text.ts";

export interface ToolResult {
  /** Absent when there is no text. */
  text?: string;
  /** The saved pictures that the text has named. */
  images?: GeneratedImage[];
  isError: boolean;
  durationMs?: number;
  /** What a new text has replaced in its file. */
  textBefore?: string;
}

/** False for what the person has refused or interrupted. A plan also comes back as an error when it is sent back. */
export function hasFailed({ name }: Pick<ToolUseBlock, "name">, result: ToolResult | undefined): boolean {
  return result?.isError === true && name !== "ExitPlanMode" && !isHalted(result.text ?? "");
}

/** What a delegated agent has used, as reported apart from its result. */
export interface SubagentUsage {
  durationMs: number;
  totalTokens: number;
  toolUses: number;
}

/** By the id of the tool call. */
export interface ToolReports {
  results: Map<string, ToolResult>;
  usages: Map<string, SubagentUsage>;
}

/** The first report about a call counts. */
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

/**
 * What the agent loop says of the calls that were still waiting when the run was stopped. They have neither worked nor
 * failed.
 */
const NEVER_BEGUN = "Operation aborted";

const readResults = oncePerMessage((message: SDKUserMessage) =>
  getContentBlocks(message).flatMap((block): [string, ToolResult][] => {
    if (block.type !== "tool_result") return [];
    const text = textOfResult(block.content);
    if (text === NEVER_BEGUN && message.tool_duration_ms === undefined) return [];
    const isError = block.is_error === true || text?.startsWith(MCP_FAILURE) === true;
    const { writtenFile } = (message.tool_use_result ?? {}) as { writtenFile?: WrittenFile };
    const details = { durationMs: message.tool_duration_ms, textBefore: writtenFile?.textBefore };
    return [[block.tool_use_id, { ...takeOutImages(text), isError, ...details }]];
  }),
);

const readUsage = oncePerMessage(({ usage }: SDKSystemMessage): SubagentUsage | undefined => {
  if (!usage) return undefined;
  const { duration_ms: durationMs = 0, total_tokens: totalTokens = 0, tool_uses: toolUses = 0 } = usage;
  return { durationMs, totalTokens, toolUses };
});

/** The same message gives the same record, so that readers see that nothing has changed. */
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

/** The reports on the stored messages, then those on the live ones. */
const ToolReportsContext = createContext<readonly ToolReports[]>([]);
export const ToolReportsProvider = ToolReportsContext.Provider;

/** The value for the provider. While a run streams, only the live messages are read again. */
export function useToolReports(stored: SDKMessage[], live: SDKMessage[]): readonly ToolReports[] {
  const ofStored = useSteadyReports(stored);
  const ofLive = useSteadyReports(live);
  return useMemo(() => [ofStored, ofLive], [ofStored, ofLive]);
}

/** Stays the same object until another call has returned, so that other messages redraw nothing. */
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

/** A component that uses this is drawn again whenever another call has returned. */
export function useToolResults(): FindToolResult {
  const lists = use(ToolReportsContext);
  return (id) => lists.find(({ results }) => results.has(id))?.results.get(id);
}

export function useSubagentUsage(toolUseId: string): SubagentUsage | undefined {
  return use(ToolReportsContext)
    .find(({ usages }) => usages.has(toolUseId))
    ?.usages.get(toolUseId);
}
