// What a query reports beside its messages: the names under which the agent loop keeps the conversation, the model, and
// whether the run could be resumed. Reports of a run that is over change nothing any more.
import type { DurableRunInput } from "@velmora/shared/types/agent-session.ts";
import type { VelmoraEvent } from "@velmora/shared/types/agent-stream.ts";
import { inferAgentSdkContextWindow } from "@velmora/shared/utils/models/context-window.ts";
import type { AgentQueryFunctions } from "../../run/agent-adapter.ts";
import type { ActiveRuns } from "../active-runs.ts";
import type { OrchestratorNeeds, RunOrder } from "./order.ts";

type Reports = Pick<
  AgentQueryFunctions,
  "onSessionId" | "onPiEntryBindings" | "onDurablePending" | "onModelResolved" | "onContextWindow" | "onRetry"
>;

export function createQueryReports(
  { run, input, message, channel }: RunOrder,
  { sessions, events }: OrchestratorNeeds,
  runs: ActiveRuns,
): Reports {
  const { sessionId } = run;
  const tell = (event: VelmoraEvent) => events.tell(sessionId, event);
  const write = (what: string, change: () => void) => {
    if (!runs.isRegistered(run)) return;
    try {
      change();
    } catch (error) {
      console.error(`[Agent 编排] 保存${what}失败:`, error);
    }
  };

  let isOpen = false;
  return {
    onSessionId: (sdkSessionId, piSessionFile) =>
      write(" SDK session_id ", () => {
        isOpen = true;
        const known = sessions.getAgentSessionMeta(sessionId);
        const isOther = known?.sdkSessionId !== sdkSessionId;
        if (!isOther && (!piSessionFile || known.piSessionFile === piSessionFile)) return;
        sessions.updateAgentSessionMeta(sessionId, {
          sdkSessionId,
          ...(piSessionFile && { piSessionFile }),
          // These entry ids belong to the earlier conversation file.
          ...(isOther && { piEntryBindings: undefined }),
        });
        console.log(`[Agent 编排] 已保存 SDK session_id: ${sdkSessionId}`);
      }),
    onPiEntryBindings: (bindings) =>
      write("消息映射", () => {
        const known = sessions.getAgentSessionMeta(sessionId)?.piEntryBindings;
        sessions.updateAgentSessionMeta(sessionId, { piEntryBindings: { ...known, ...bindings } });
      }),
    onDurablePending: (durablePending) =>
      write("任务状态", () => {
        if (run.durablePending === durablePending) return;
        // If an earlier run is still unfinished, the adapter refuses this one and reports that run as pending. Its
        // record must not be replaced by this message.
        const earlier = sessions.getAgentSessionMeta(sessionId);
        if (durablePending && earlier?.durablePending && !isOpen && !input.resumePending) return;
        const durableInput = durablePending ? toDurableInput() : undefined;
        sessions.updateAgentSessionMeta(sessionId, { durablePending, durableInput });
        run.durablePending = durablePending;
      }),
    onModelResolved(model) {
      console.log(`[Agent 编排] SDK 确认模型: ${model}`);
      tell({ type: "model_resolved", model: model.replace(/\[1m\]$/i, "") });
    },
    onContextWindow(reported) {
      const inferred = inferAgentSdkContextWindow(input.modelId, channel.provider) ?? 0;
      tell({ type: "context_window", contextWindow: reported || inferred });
    },
    onRetry: (update) => tell({ type: "retry", ...update }),
  };

  function toDurableInput(): DurableRunInput {
    return {
      userMessageUuid: input.userMessageUuid ?? message.uuid,
      channelId: input.channelId,
      modelId: input.modelId,
      additionalDirectories: input.additionalDirectories,
      mentionedSkills: input.mentionedSkills,
      mentionedMcpServers: input.mentionedMcpServers,
      mentionedSessionIds: input.mentionedSessionIds,
      mentionedTodoIds: input.mentionedTodoIds,
      mentionedCalendarEventIds: input.mentionedCalendarEventIds,
      triggeredBy: input.triggeredBy,
      automationContext: input.automationContext,
      permissionModeOverride: run.permissionMode,
    };
  }
}
