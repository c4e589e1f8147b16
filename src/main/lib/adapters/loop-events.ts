// Turns the events of the agent loop into the messages of a run. How the run ends is held back until it is certain: a
// failed reply may be repeated, and another turn may follow.
import type { SDKMessage, SDKResultMessage, SDKSystemMessage } from "@velmora/shared/types/agent-message.ts";
import { parseContentError } from "@velmora/shared/utils/content-scan.ts";
import { isFinalRefusal, readRefusal } from "@velmora/shared/utils/errors/model-refusal.ts";
import { mapSDKErrorToTypedError } from "@velmora/shared/utils/errors/typed-errors.ts";
import { isFromPerson } from "@velmora/shared/utils/user-message.ts";
import type { AgentMessage, AgentSession, AgentSessionEvent, AssistantMessage } from "../agent-loop/agent-loop.ts";
import { isCompactionNoopError, isCutShort, shouldDeferPiOverflowTerminalMessage } from "./context/compaction.ts";
import { createPiAssistantUuidTracker, serializePiAssistantDelta } from "./messages/assistant-stream.ts";
import {
  contentToText,
  convertPiMessage,
  convertPiToolExecutionEvent,
  convertResultMessage,
  isAbortedAssistantMessage,
  isAssistantPiMessage,
} from "./messages/loop-messages.ts";
import { mapPiNativeRetryEvent } from "./messages/retry-reports.ts";
import { createToolCallIds, type ToolCallIds } from "./messages/tool-call-ids.ts";
import type { QueryState } from "./query-state.ts";
import type { SessionRecorder } from "./record/session-recorder.ts";

const CONTENT_REVIEW_CODE = "MODEL_CONTENT_REVIEW_REQUIRED";

interface HeldFailure {
  reply: AssistantMessage;
  shown: SDKMessage;
}

export interface LoopEventsOptions {
  state: QueryState;
  session: AgentSession;
  recorder: SessionRecorder;
  push: (message: SDKMessage) => void;
  recordError: (stage: "provider_message_error" | "event_handler_error", error: unknown) => void;
  fail: (error: unknown) => void;
}

type Event<Type extends AgentSessionEvent["type"]> = Extract<AgentSessionEvent, { type: Type }>;

export class LoopEvents {
  readonly #options: LoopEventsOptions;
  readonly #uuid = createPiAssistantUuidTracker();
  readonly #callIds: ToolCallIds;
  /** Messages that were shown but are not in the run record yet. */
  readonly #receipts = new Map<AgentMessage, SDKMessage>();
  readonly #uuids = new Map<AgentMessage, string>();
  /** All replies of the run; the result adds up their usage. */
  readonly #replies: AssistantMessage[] = [];
  /** The reply that is being written. */
  #partial: AssistantMessage | undefined;
  /** The latest failed reply, as long as its request may still be repeated. */
  #held: HeldFailure | undefined;
  /** The failed reply as a message, once its request is not repeated any more. */
  #failure: SDKMessage | undefined;
  #result: SDKResultMessage | undefined;
  /** True while the agent loop may still compact the conversation, after a request that was too long. */
  #awaitsOverflowRecovery = false;
  #hasCompletedTurn = false;

  constructor(options: LoopEventsOptions) {
    this.#options = options;
    this.#callIds = createToolCallIds(options.session.sessionManager.getEntries());
  }

  /** Returns the operation that ends the subscription. */
  subscribe(): () => void {
    const { session, recordError, fail } = this.#options;
    const offSession = session.subscribe((event) => {
      try {
        this.#handle(event);
      } catch (error) {
        recordError("event_handler_error", error);
        fail(error);
      }
    });
    // The agent loop waits for this listener, and the session has stored the message by then. So a reply is on disk
    // before its tools start.
    const offAgent = session.agent.subscribe((event) => {
      if (event.type === "message_end") this.#checkpoint(event.message);
    });
    return () => {
      offSession();
      offAgent();
    };
  }

  /** Notes the uuid under which pages and transcript know a message of the agent loop. */
  bind(message: AgentMessage, uuid: string): void {
    this.#uuids.set(message, uuid);
  }

  uuidOf(message: AgentMessage): string | undefined {
    return this.#uuids.get(message);
  }

  /** Drops the failure and the result of this turn: the run goes on after it, or ends without a result. */
  forgetOutcome(): void {
    this.#held = undefined;
    this.#awaitsOverflowRecovery = false;
    this.#failure = undefined;
    this.#result = undefined;
  }

  setResult(result: SDKResultMessage): void {
    this.#result = result;
  }

  /** The last messages of the stream: the last failed reply, if its request was not repeated, and the result. */
  takeOutcome(): SDKMessage[] {
    const outcome = [this.#failure, this.#result].filter((message) => message !== undefined);
    this.forgetOutcome();
    return outcome;
  }

  /**
   * Shows what the reply that is being written says so far, marked as after a stop. Called before a pause, since the
   * agent loop ends the reply only when nobody listens any more.
   */
  showPartialReply(): void {
    const { push, recorder } = this.#options;
    const content = this.#partial?.content.filter(({ type }) => type !== "toolCall") ?? [];
    if (!this.#partial || contentToText(content).trim() === "") return;
    const shown = this.#convert({ ...this.#partial, content, stopReason: "aborted" }, this.#uuid.get());
    if (!shown) return;
    push(shown);
    recorder.checkpoint({ message: shown });
  }

  #handle(event: AgentSessionEvent): void {
    const { state, session, recorder, push } = this.#options;
    // Ignored, because whatever a paused run still does is done again when it resumes.
    if (state.ending === "pause") return;
    switch (event.type) {
      case "agent_start":
        if (state.refusedTexts.takeGoesOn()) this.forgetOutcome();
        // Another turn begins after the failed one, for a message that was waiting. The failure is shown before it.
        if (this.#failure) push(this.#failure);
        this.#failure = undefined;
        break;
      case "message_start":
        if (isAssistantPiMessage(event.message)) this.#pushDelta({ type: "start", partial: event.message });
        break;
      case "message_update":
        if (!isAssistantPiMessage(event.message)) break;
        this.#partial = event.message;
        if (event.assistantMessageEvent.type === "toolcall_start") this.#callIds.settle(event.message);
        this.#pushDelta(event.assistantMessageEvent);
        break;
      case "message_end":
        this.#endMessage(event.message);
        break;
      case "agent_end":
        this.#endTurn(event);
        break;
      case "auto_retry_start":
      case "auto_retry_end":
        for (const update of mapPiNativeRetryEvent(event, { runStartedAt: state.startedAt })) {
          state.query.onRetry?.(update);
        }
        break;
      case "tool_execution_start":
      case "tool_execution_update":
      case "tool_execution_end":
        for (const message of convertPiToolExecutionEvent(event, session.sessionId)) {
          push(message);
          if (message.type !== "tool_progress") recorder.noteNestedStep(message);
        }
        break;
      case "compaction_start":
        push(this.#system({ subtype: "compacting", afterCompletedTurn: this.#hasCompletedTurn }));
        this.#hasCompletedTurn = false;
        break;
      case "compaction_end":
        this.#endCompaction(event);
        break;
      case "agent_settled":
        session.settingsManager.applyOverrides({ retry: { enabled: true } });
        if (this.#awaitsOverflowRecovery) this.#settleOverflow(false);
        break;
    }
  }

  #pushDelta(event: Parameters<typeof serializePiAssistantDelta>[0]): void {
    const { state, session, push } = this.#options;
    const delta = serializePiAssistantDelta(event);
    if (!delta) return;
    push({
      type: "assistant_delta",
      uuid: this.#uuid.get(),
      delta,
      session_id: session.sessionId,
      ...(state.query.model && { _channelModelId: state.query.model }),
    });
  }

  #endMessage(message: AgentMessage): void {
    const { state, session, push } = this.#options;
    // A reply that has failed may be repeated. If there is a pause before that, its text is all that there is: the
    // connection to the model may have ended with the core.
    if (!isAssistantPiMessage(message) || message.stopReason !== "error") this.#partial = undefined;
    if (isAssistantPiMessage(message)) {
      this.#callIds.settle(message);
      this.#callIds.keep(message);
    }
    const uuid = isAssistantPiMessage(message) ? this.#uuid.get() : undefined;
    const shown = this.#convert(message, uuid);

    if (isAssistantPiMessage(message)) {
      const window = session.model?.contextWindow;
      this.#replies.push({ ...message });
      // The agent loop would take it for a lack of room, and forget the text that the person may want to be continued.
      if (isCutShort(message, window)) message.stopReason = "stop";
      if (message.stopReason === "toolUse") state.credentials?.prepare();
      if (message.stopReason === "error") this.#noteError(message);
      if (isAbortedAssistantMessage(message) && (state.turn.isCutOff || message.content.length === 0)) {
        // The reply was cut off, by another message or by a stop. What it says so far is shown, but doesn't count for
        // limits.
        if (shown && uuid && message.content.length > 0) {
          push(shown);
          this.#uuids.set(message, uuid);
        }
        this.#uuid.reset();
        return;
      }
      if (shown && (message.stopReason === "error" || shouldDeferPiOverflowTerminalMessage(message, window))) {
        // The uuid isn't reset, so that a repeated request continues the same message on the page.
        this.#held = { reply: message, shown };
        return;
      }
    }

    state.additions.guard.recordMessage(message);
    // The user's own message isn't reported: the core has saved it already.
    if (shown && !isFromPerson(shown)) {
      push(shown);
      this.#receipts.set(message, shown);
    }
    if (uuid) {
      this.#uuids.set(message, uuid);
      this.#uuid.reset();
    }
  }

  #convert(message: AgentMessage, uuid?: string): SDKMessage | undefined {
    const { session, state } = this.#options;
    return convertPiMessage(message, session.sessionId, state.query.model, { uuid }) ?? undefined;
  }

  #noteError(reply: AssistantMessage): void {
    const text = reply.errorMessage ?? "Unknown provider error";
    this.#options.recordError("provider_message_error", new Error(text));
    // The agent loop judges a failure by its text alone, and would repeat a refusal that mentions a number like 500.
    const refusal = readRefusal(text);
    const isFinal = text.includes(CONTENT_REVIEW_CODE) || (refusal !== undefined && isFinalRefusal(refusal));
    this.#options.session.settingsManager.applyOverrides({ retry: { enabled: !isFinal } });
  }

  #checkpoint(message: AgentMessage): void {
    const { state, session, recorder } = this.#options;
    if (state.ending === "pause") return;
    const isPrompt = message.role === "user";
    const promptUuid = isPrompt ? state.inbox.place(message) : undefined;
    if (promptUuid) this.#uuids.set(message, promptUuid);
    state.requests.follow(message, promptUuid);
    recorder.checkpoint({ promptPlaced: isPrompt || undefined, promptUuid, message: this.#receipts.get(message) });
    this.#receipts.delete(message);
    // At a limit, each queued message would still cause one more request.
    if (state.additions.guard.shouldStopBeforeNextTurn()) session.agent.clearAllQueues();
  }

  #endTurn({ willRetry }: Event<"agent_end">): void {
    const { state, session } = this.#options;
    this.#hasCompletedTurn = false;
    if (state.ending || (state.turn.isCutOff && state.inbox.hasInterrupts)) {
      this.forgetOutcome();
      this.#uuid.reset();
      return;
    }
    const held = this.#held?.reply;
    this.#awaitsOverflowRecovery =
      !willRetry && held !== undefined && shouldDeferPiOverflowTerminalMessage(held, session.model?.contextWindow);
    if (!this.#awaitsOverflowRecovery) this.#settleFailure(willRetry);
    if (willRetry) return;

    const override = state.additions.guard.getResultOverride(this.#replies);
    this.#result = convertResultMessage(this.#replies, session.sessionId, override);
    this.#hasCompletedTurn = this.#result.subtype === "success" && !state.turn.wantsCompaction;
  }

  #endCompaction(event: Event<"compaction_end">): void {
    const { push, recorder } = this.#options;
    if (this.#awaitsOverflowRecovery && event.reason === "overflow") {
      this.#settleOverflow(!event.aborted && event.result !== undefined && event.willRetry);
    }
    if (event.result && !event.aborted) {
      // Stores the summary now. Otherwise it would only be stored with the next message.
      recorder.checkpoint();
      const { summary, estimatedTokensAfter: compactionEstimatedTokensAfter } = event.result;
      push(this.#system({ subtype: "compact_boundary", summary, compactionEstimatedTokensAfter }));
    } else if (event.aborted) {
      // Nothing has failed: the run was stopped, or the conversation is so short that a summary makes no room.
      const isStopped = this.#options.state.ending !== undefined || this.#options.state.turn.isCutOff === true;
      const message = isStopped ? "上下文压缩已取消" : "对话很短，压缩也腾不出空间";
      push(this.#system({ subtype: "status", compact_result: "noop", message }));
    } else if (event.errorMessage && !isCompactionNoopError(event.errorMessage)) {
      const text = event.errorMessage;
      const isKnown = parseContentError(text) || readRefusal(text);
      const reason = isKnown ? mapSDKErrorToTypedError("unknown_error", text, text).message : text;
      push(this.#system({ subtype: "status", compact_result: "failed", compact_error: reason }));
    }
  }

  #settleOverflow(isResolved: boolean): void {
    const { state } = this.#options;
    this.#awaitsOverflowRecovery = false;
    this.#settleFailure(isResolved || state.ending !== undefined || state.turn.isCutOff === true);
  }

  /** If the request isn't repeated, the failure that was held back becomes final. */
  #settleFailure(willRetry: boolean): void {
    const failure = this.#held;
    this.#held = undefined;
    if (!failure || willRetry) return;
    this.#uuids.set(failure.reply, this.#uuid.get());
    this.#options.state.additions.guard.recordMessage(failure.reply);
    this.#failure = failure.shown;
    this.#uuid.reset();
  }

  #system(fields: Omit<SDKSystemMessage, "type">): SDKSystemMessage {
    return { type: "system", ...fields, session_id: this.#options.session.sessionId };
  }
}
