// Compacting the context of a run: at the agent's own request, after which the run goes on by itself, and the test
// whether a failed request was simply too long.
import { AGENT_RUNTIME_LABEL } from "@velmora/shared/config/agent-runtime.ts";
import type { SDKResultMessage, SDKSystemMessage } from "@velmora/shared/types/agent-message.ts";
import { isPromptTooLongError } from "@velmora/shared/utils/errors/error-patterns.ts";
import { readRefusal } from "@velmora/shared/utils/errors/model-refusal.ts";
import type { AgentSession, AssistantMessage, LoopTool } from "../../agent-loop/agent-loop.ts";
import type { CanUseTool } from "../../run/agent-adapter.ts";
import { COMPACTION_CONTINUATION_PROMPT } from "../../run/continuation-prompts.ts";
import { wrapCustomToolDefinitions } from "../tools/tool-permission.ts";
import { createTerminatingJsonToolResult } from "../tools/tool-results.ts";
import { object } from "../tools/tool-schemas.ts";

export const MAX_AUTOMATIC_COMPACTION_CONTINUATIONS = 20;

/** The tool with which the agent asks for a compaction. `request` is called when it does. */
export function buildCurrentSessionCompactionTool(request: () => void, canUseTool?: CanUseTool): LoopTool[] {
  return wrapCustomToolDefinitions(
    [
      {
        name: "CompactContext",
        label: "压缩当前会话上下文",
        description: `Compact only the current ${AGENT_RUNTIME_LABEL} session after this turn finishes. Before calling, persist a durable handoff or checkpoint to the session workbench or project files as appropriate. Velmora will compact the current session, then automatically continue the original task from the compacted context.`,
        promptSnippet:
          "CompactContext: after persisting a durable handoff/checkpoint, compact the current session context. Velmora will automatically continue the original task after compaction.",
        parameters: object({}),
        execute: async () => {
          request();
          return createTerminatingJsonToolResult({
            status: "scheduled",
            message: "将在当前 Agent 回合安全结束后压缩当前会话上下文，并自动从已持久化的交接状态继续原始任务。",
          });
        },
      },
    ],
    canUseTool,
  );
}

/**
 * `CompactContext` and `AskUserQuestion` must be the only call of their reply: the other calls would rely on a context
 * or an answer that these two change.
 */
export function installCurrentSessionCompactionHooks(session: AgentSession): void {
  const { agent } = session;
  const earlier = agent.beforeToolCall;
  agent.beforeToolCall = async (call, signal) => {
    const decision = await earlier?.(call, signal);
    if (decision?.block) return decision;
    const batch = call.assistantMessage.content.filter((block) => block.type === "toolCall").map((block) => block.name);
    const reason = refuseInBatch(call.toolCall.name, batch);
    return reason ? { block: true, reason } : decision;
  };
}

export function refuseInBatch(toolName: string, batch: readonly string[]): string | undefined {
  if (batch.length < 2) return undefined;
  if (toolName !== "AskUserQuestion" && batch.includes("AskUserQuestion")) {
    return "AskUserQuestion 会暂停 Agent，不能与其他工具在同一批次执行。请在收到用户回答后再调用后续工具。";
  }
  if (toolName === "CompactContext") {
    return "CompactContext 必须单独调用。请先完成当前工具批次，在下一回合仅调用 CompactContext。";
  }
  return undefined;
}

/** Compacts an idle session. If there was nothing to compact, `report` is told so, and the result is "noop". */
export async function compactCurrentSessionAfterTurn(
  session: AgentSession,
  report: (message: SDKSystemMessage) => void,
): Promise<"compacted" | "noop"> {
  try {
    await session.compact();
    return "compacted";
  } catch (error) {
    if (!isCompactionNoopError(error)) throw error;
    report(createCompactionNoopMessage(session.sessionId, error));
    return "noop";
  }
}

export type CompactionContinuationPlan =
  | { shouldContinue: true; prompt: string }
  | { shouldContinue: false; reason: "aborted" | "runtime_limit" | "continuation_limit" };

export function planPiCompactionContinuation(state: {
  continuationCount: number;
  abortRequested: boolean;
  runtimeLimitReached: boolean;
}): CompactionContinuationPlan {
  if (state.abortRequested) return { shouldContinue: false, reason: "aborted" };
  if (state.runtimeLimitReached) return { shouldContinue: false, reason: "runtime_limit" };
  if (state.continuationCount >= MAX_AUTOMATIC_COMPACTION_CONTINUATIONS) {
    return { shouldContinue: false, reason: "continuation_limit" };
  }
  return { shouldContinue: true, prompt: COMPACTION_CONTINUATION_PROMPT };
}

export function createCompactionContinuationLimitResult(sessionId: string): SDKResultMessage {
  return {
    type: "result",
    subtype: "error_during_execution",
    usage: { input_tokens: 0, output_tokens: 0 },
    terminal_reason: "compaction_continuation_limit",
    errors: [
      `自动压缩续跑已达上限（${MAX_AUTOMATIC_COMPACTION_CONTINUATIONS} 次），任务未确认完成。请检查当前状态后继续。`,
    ],
    session_id: sessionId,
  };
}

/** Ends a query that only compacted. */
export function createCompactionResult(sessionId: string): SDKResultMessage {
  return {
    type: "result",
    subtype: "success",
    usage: { input_tokens: 0, output_tokens: 0, cache_read_input_tokens: 0, cache_creation_input_tokens: 0 },
    terminal_reason: "completed",
    isSyntheticCompactionResult: true,
    session_id: sessionId,
  };
}

export function isCompactionNoopError(failure: unknown): boolean {
  return /nothing to compact|already compacted/i.test(String(failure));
}

export function createCompactionNoopMessage(sessionId: string, failure: unknown): SDKSystemMessage {
  const message = /already compacted/i.test(String(failure))
    ? "当前上下文已经压缩过，无需重复压缩。"
    : "当前上下文较小，暂时无需压缩。";
  return { type: "system", subtype: "status", compact_result: "noop", message, session_id: sessionId };
}

/** The request was refused for its length, or the reply found no room beside it. */
export function isPiContextOverflow(message: AssistantMessage, contextWindow?: number): boolean {
  if (message.stopReason === "error" && message.errorMessage) {
    const refusal = readRefusal(message.errorMessage);
    if (refusal ? refusal.cause === "too-long" : isPromptTooLongError(message.errorMessage)) return true;
  }
  if (!contextWindow || message.stopReason !== "length" || message.usage.output > 0) return false;
  return message.usage.input + message.usage.cacheRead >= 0.99 * contextWindow;
}

/** Whether a text reached the provider's own limit, while the context window still had room for more. */
export function isCutShort({ stopReason, content, usage }: AssistantMessage, contextWindow = Infinity): boolean {
  const isText = content.some(({ type }) => type === "text") && !content.some(({ type }) => type === "toolCall");
  return stopReason === "length" && isText && usage.totalTokens < 0.9 * contextWindow;
}

/** Whether a reply is held back until it is clear that compacting doesn't help. */
export function shouldDeferPiOverflowTerminalMessage(message: AssistantMessage, contextWindow?: number): boolean {
  return message.stopReason !== "stop" && isPiContextOverflow(message, contextWindow);
}
