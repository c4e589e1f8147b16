// What a query reports beside its messages: the names under which the agent loop keeps the conversation, the model, and
// whether the run could be resumed. Reports of a run that is over change nothing any more.
import type { VelmoraEvent } from "@velmora/shared/types/agent-stream.ts";
import { inferAgentSdkContextWindow } from "@velmora/shared/utils/models/context-window.ts";
import type { AgentQueryFunctions } from "../../run/agent-adapter.ts";
import type { ActiveRuns } from "../active-runs.ts";
import { isCompactCommand } from "../query/message-text.ts";
import type { OrchestratorNeeds, RunOrder } from "./order.ts";
import { toDurableInput } from "./unfinished-run.ts";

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

  return {
    onSessionId: (sdkSessionId, piSessionFile) =>
      write(" SDK session_id ", () => {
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
        // If an earlier run is still unfinished, this one only compacts the context, and reports that run. Its record
        // must not be replaced.
        if (run.durablePending === durablePending || isCompactCommand(input.userMessage)) return;
        // The session's record gets it together with the end of the run, after the messages (`RunEnding`). Else a crash
        // in between would lose the answer. A stop holds at once.
        if (!durablePending && !run.stop.aborted) {
          run.durablePending = false;
          return;
        }
        const durableInput = durablePending ? toDurableInput(input, message, run.permissionMode) : undefined;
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
}
