// Everything that happens during an agent run, as one stream of events. The core sends it for each session, and pages,
// bots and the phone follow it. Events contain the start time and the number of their run, so that those of an older
// run can be ignored.
import type { VelmoraPermissionMode } from "../config/permission-modes.ts";
import type { AssistantDelta, SDKMessage } from "./agent-message.ts";
import type {
  AgentRunTrigger,
  AgentSessionMeta,
  AgentSessionView,
  AskUserQuestion,
  AskUserRequest,
  ExitPlanRequest,
  PermissionBehavior,
  PermissionRequest,
} from "./agent-session.ts";

/** A text that is offered to the user as the next message. */
export interface PromptSuggestion {
  type: "prompt_suggestion";
  suggestion: string;
}

/** Pieces of one assistant message that is still being written. */
export interface AgentStreamDelta {
  /** The uuid of the assistant message to which the pieces belong. */
  uuid: string;
  /** The pieces in the order in which they were written. */
  deltas: AssistantDelta[];
  /** The agent loop's own session id. */
  session_id: string;
  runStartedAt: number;
  runGeneration: number;
  _channelModelId?: string;
}

export type AgentStreamPayload =
  | { kind: "sdk_message"; message: SDKMessage | PromptSuggestion }
  | { kind: "sdk_delta"; delta: AgentStreamDelta }
  | { kind: "velmora_event"; event: VelmoraEvent };

/** The content of the event "agent:stream:event". */
export interface AgentStreamEvent {
  sessionId: string;
  payload: AgentStreamPayload;
}

export interface RetryProgress {
  attempt: number;
  maxAttempts: number;
  /** The number of this attempt among all attempts of the run. */
  totalAttempt: number;
  maxTotalAttempts: number;
  runStartedAt: number;
}

export interface RetryAttemptData {
  attempt: number;
  totalAttempt: number;
  maxTotalAttempts: number;
  timestamp: number;
  reason: string;
  errorMessage: string;
  delaySeconds: number;
}

/** Reports that there will be another attempt, that an attempt was successful, or that the last one has failed. */
export type RetryUpdate = RetryProgress &
  (
    | {
        status: "starting";
        scheduledAt: number;
        delaySeconds: number;
        reason: string;
        /** True if the provider is busy. The reason is then a sentence for the person. */
        isBusy?: true;
      }
    | { status: "cleared" }
    | { status: "failed"; attemptData: RetryAttemptData }
  );

interface DelegationBlock {
  id: string;
  delegationId: string;
  childSessionId: string;
  resolved: boolean;
  createdAt: number;
}

/** A delegated session waits for an answer, which the session that has delegated the work can give. */
export type DelegationBlockedEvent = DelegationBlock &
  (
    | { type: "ask_user"; askUserRequestId: string; askUserQuestions: AskUserQuestion[] }
    | { type: "permission"; permissionRequestId: string; permissionToolName: string }
  );

/** Other events of a run. If an answer to a request is reported twice, the second event has no effect. */
export type VelmoraEvent =
  | { type: "run_started"; startedAt: number; runGeneration: number; workedMs?: number }
  | {
      /** A run was started by a bot, a scheduled task, a delegation or the phone. */
      type: "external_run_started";
      source: string;
      sessionId: string;
      title?: string;
      workspaceId?: string;
      modelId?: string;
      startedAt: number;
      runGeneration: number;
      workedMs?: number;
      session?: AgentSessionMeta;
      userMessage?: string;
      userMessageUuid?: string;
    }
  /** The user stopped the run. */
  | { type: "run_stopped"; startedAt?: number; runGeneration?: number }
  | { type: "title_updated"; title: string }
  | { type: "model_resolved"; model: string }
  | { type: "context_window"; contextWindow: number }
  | ({ type: "retry" } & RetryUpdate)
  /** The run waits until the disk or share with this path answers. Without a path, it goes on. */
  | { type: "folder_awaited"; path?: string }
  | { type: "permission_request"; request: PermissionRequest }
  | { type: "permission_resolved"; requestId: string; behavior: PermissionBehavior }
  | { type: "ask_user_request"; request: AskUserRequest }
  | { type: "ask_user_resolved"; requestId: string }
  | { type: "exit_plan_mode_request"; request: ExitPlanRequest }
  | { type: "exit_plan_mode_resolved"; requestId: string }
  | { type: "enter_plan_mode"; sessionId: string }
  | { type: "plan_mode_changed"; sessionId: string; active: boolean; source: "initial" | "tool" | "permission" }
  | { type: "permission_mode_changed"; mode: VelmoraPermissionMode }
  /** Someone other than the scheduler has sent a message to the session of a scheduled task. */
  | { type: "automation_graduated" }
  | { type: "delegation_blocked"; delegationId: string; blockedEvent: DelegationBlockedEvent };

/** The content of the event "agent:stream:error". The event for the end of the run follows it. */
export interface AgentStreamErrorPayload {
  sessionId: string;
  /** Shown to the user. */
  error: string;
  runGeneration?: number;
}

/**
 * The content of the event "agent:stream:complete". The transcript already contains everything that was said in the
 * run.
 */
export interface AgentStreamCompletePayload {
  sessionId: string;
  triggeredBy?: AgentRunTrigger;
  stoppedByUser?: boolean;
  startedAt?: number;
  runGeneration?: number;
  /** The subtype and the errors of the run's result, if there was one. */
  resultSubtype?: string;
  resultErrors?: string[];
  /** Also true if only the transcript shows that the run has failed. */
  hasFailed?: boolean;
  /** True if the run stays open for tasks in the background. Another such event follows. */
  backgroundTasksPending?: boolean;
  session?: AgentSessionView;
}

/** The content of the event "agent:title-updated". */
export interface AgentTitleUpdate {
  sessionId: string;
  title: string;
}
