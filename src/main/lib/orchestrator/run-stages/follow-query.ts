// Follows the messages of a query: shows them as they come, and saves them at each result.
import { setImmediate } from "node:timers/promises";
import type {
  SDKAssistantMessage,
  SDKMessage,
  SDKResultMessage,
  SDKSystemMessage,
} from "@velmora/shared/types/agent-message.ts";
import type { AgentStreamPayload, VelmoraEvent } from "@velmora/shared/types/agent-stream.ts";
import {
  collectSkillActivations,
  type SkillCollectionOptions,
} from "@velmora/shared/utils/capabilities/skill-activations.ts";
import { isFromPerson } from "@velmora/shared/utils/user-message.ts";
import { type ActiveRun, belongsInTranscript, isVisibleRunMessage } from "../../run/active-run.ts";

/** After a result the query should end by itself. If it doesn't, it is left behind. */
const RESULT_DRAIN_TIMEOUT_MS = 2_000;

export interface FollowContext {
  run: ActiveRun;
  modelId: string | undefined;
  provider: string;
  skills: SkillCollectionOptions;
  emit(payload: AgentStreamPayload): void;
}

export interface QueryResult {
  /** The last result. */
  subtype?: SDKResultMessage["subtype"];
  terminalReason?: SDKResultMessage["terminal_reason"];
  errors?: string[];
  hasVisibleMessages: boolean;
  /** The state of the latest attempt to summarise the conversation. */
  compaction?: "under way" | "done" | "failed";
  /** Set if the adapter has reported that the run failed. Messages after it are not shown. */
  failure?: SDKAssistantMessage;
}

export async function followQuery(messages: AsyncIterator<SDKMessage>, context: FollowContext): Promise<QueryResult> {
  const result: QueryResult = { hasVisibleMessages: false };
  const drain = createDrain();
  try {
    for (;;) {
      const next = messages.next();
      const step = await drain.orNext(next);
      if (step === undefined) {
        const limit = `${RESULT_DRAIN_TIMEOUT_MS}ms`;
        console.warn(`[Agent 编排] drain timeout: SDK iterator 在 result 后 ${limit} 内未关闭，强制退出`);
        next.catch(ignore);
        messages.return?.().catch(ignore);
        return result;
      }
      if (step.done) return result;
      if (result.failure) continue;
      handleMessage(step.value, context, result);
      if (result.failure || (step.value.type === "result" && result.terminalReason !== "restored_completion")) {
        drain.start();
      }
    }
  } catch (error) {
    // Ends the query, which would otherwise go on without a reader.
    await messages.return?.().catch(ignore);
    throw error;
  } finally {
    drain.end();
  }
}

function ignore(): void {}

/** Limits how long to wait for further messages once `start` was called. Messages that are there already still come. */
function createDrain() {
  const over = Promise.withResolvers<void>();
  let timer: NodeJS.Timeout | undefined;
  return {
    start() {
      timer ??= setTimeout(over.resolve, RESULT_DRAIN_TIMEOUT_MS);
    },
    end: () => clearTimeout(timer),
    orNext: <T>(next: Promise<T>): Promise<T | undefined> =>
      timer ? Promise.race([next, over.promise.then(() => setImmediate(undefined))]) : next,
  };
}

function handleMessage(received: SDKMessage, context: FollowContext, result: QueryResult): void {
  const { run, emit } = context;
  if (received.type === "assistant_delta") {
    run.preview(received);
    emit({
      kind: "sdk_delta",
      delta: {
        uuid: received.uuid,
        deltas: [received.delta],
        session_id: received.session_id ?? "",
        runStartedAt: run.startedAt,
        runGeneration: run.runGeneration,
        ...(received._channelModelId && { _channelModelId: received._channelModelId }),
      },
    });
    return;
  }

  const message = stampMessage(received, context);
  for (const id of resultIds(message)) run.changes?.callEnded(id);
  result.hasVisibleMessages ||= isVisibleRunMessage(message);
  if (message.type === "assistant") {
    run.endPreview();
    followPlanMode(message, run, (event) => emit({ kind: "velmora_event", event }));
    if (message.error) {
      result.failure = message;
      return;
    }
  }
  if (message.type === "system") result.compaction = followCompaction(message, result.compaction);
  if (belongsInTranscript(message)) run.keep(message);
  if (message.type === "result") {
    result.subtype = message.subtype;
    result.terminalReason = message.terminal_reason;
    result.errors = readErrors(message);
    run.save();
    run.endTurn();
    console.log("[Agent 编排] result 到达: ", {
      sessionId: run.sessionId,
      subtype: result.subtype,
      terminalReason: result.terminalReason,
      errors: result.errors,
    });
  }
  if (!isFromPerson(message)) publishMessage(message, run, emit);
}

/** Sends a message to the pages, with the run that it belongs to: pages ignore messages of an older run. */
export function publishMessage(message: SDKMessage, run: ActiveRun, emit: FollowContext["emit"]): void {
  const { startedAt: _velmoraLiveRunStartedAt, runGeneration: _velmoraLiveRunGeneration } = run;
  emit({ kind: "sdk_message", message: { ...message, _velmoraLiveRunStartedAt, _velmoraLiveRunGeneration } });
}

const resultIds = (message: SDKMessage): string[] =>
  message.type === "user" && Array.isArray(message.message.content)
    ? message.message.content.flatMap((block) => (block.type === "tool_result" ? [block.tool_use_id] : []))
    : [];

/** Adds the model to answers and results, and to what a tool returned whether the person was asked for it. */
function stampMessage(message: SDKMessage, context: FollowContext): SDKMessage {
  if (resultIds(message).some((id) => context.run.askedCalls.has(id)))
    return { ...message, _wasAsked: true } as SDKMessage;
  if (message.type !== "assistant" && message.type !== "result") return message;
  const { run, modelId, provider } = context;
  const stamps = { ...(modelId && { _channelModelId: modelId }), _channelProvider: provider };
  if (message.type === "assistant") return { ...message, _createdAt: message._createdAt ?? run.startedAt, ...stamps };
  const activations = collectSkillActivations([...run.turnMessages(), message], context.skills);
  return { ...message, ...stamps, ...(activations.length > 0 && { skill_activations: activations }) };
}

function readErrors({ errors }: SDKResultMessage): string[] | undefined {
  return Array.isArray(errors) ? errors.filter((text) => typeof text === "string" && text.trim()) : undefined;
}

/**
 * The agent loop also reports a failure if the memory is still too long after a summary. That doesn't count here: the
 * summary itself was made.
 */
function followCompaction(
  { subtype, compact_result }: SDKSystemMessage,
  before: QueryResult["compaction"],
): QueryResult["compaction"] {
  if (subtype === "compacting") return "under way";
  if (subtype === "compact_boundary") return "done";
  // Without a summary, whatever the reason.
  const hasFailed = compact_result === "failed" || compact_result === "noop";
  return hasFailed && before === "under way" ? "failed" : before;
}

function followPlanMode(message: SDKAssistantMessage, run: ActiveRun, emit: (event: VelmoraEvent) => void): void {
  for (const block of message.message.content ?? []) {
    if (block.type !== "tool_use") continue;
    run.hasPreparedWorkflow ||= block.name.startsWith("mcp__workflow__prepare_");
    const isEntering = block.name === "EnterPlanMode";
    const isLeaving = block.name === "ExitPlanMode" && run.permissionMode === "bypassPermissions";
    if (!isEntering && !isLeaving) continue;
    run.isPlanning = isEntering;
    emit({ type: "plan_mode_changed", sessionId: run.sessionId, active: isEntering, source: "tool" });
  }
}
