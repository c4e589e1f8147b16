// What happens during an agent run, as one stream: the core publishes it for each session, and pages, bots and the
// phone follow it. Everything that is live carries the run's start time and generation, so that what an older run left
// behind can be dropped.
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

/** A text offered as the next user message. */
export interface PromptSuggestion {
  type: "prompt_suggestion";
  suggestion: string;
}

/** Pieces of one assistant message that is still being written. */
export interface AgentStreamDelta {
  /** The assistant message that the pieces build. */
  uuid: string;
  /** In the order in which they were written. */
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

/** The body of "agent:stream:event". */
export interface AgentStreamEvent {
  sessionId: string;
  payload: AgentStreamPayload;
}

export interface RetryProgress {
  attempt: number;
  maxAttempts: number;
  /** Counted over all retries of the run. */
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

/** A retry is due, has succeeded, or was the last one and failed. */
export type RetryUpdate = RetryProgress &
  (
    | {
        status: "starting";
        scheduledAt: number;
        delaySeconds: number;
        reason: string;
        /** The provider is busy. The reason is a sentence for the person. */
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

/** A delegated session waits for an answer that its parent may give. */
export type DelegationBlockedEvent = DelegationBlock &
  (
    | { type: "ask_user"; askUserRequestId: string; askUserQuestions: AskUserQuestion[] }
    | { type: "permission"; permissionRequestId: string; permissionToolName: string }
  );

/** Side events of a run. A resolution may arrive twice; the second one changes nothing. */
export type VelmoraEvent =
  | { type: "run_started"; startedAt: number; runGeneration: number }
  | {
      /** A run started by a bot, an automation, a delegation or the phone. */
      type: "external_run_started";
      source: string;
      sessionId: string;
      title?: string;
      workspaceId?: string;
      modelId?: string;
      startedAt: number;
      runGeneration: number;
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
  | { type: "permission_request"; request: PermissionRequest }
  | { type: "permission_resolved"; requestId: string; behavior: PermissionBehavior }
  | { type: "ask_user_request"; request: AskUserRequest }
  | { type: "ask_user_resolved"; requestId: string }
  | { type: "exit_plan_mode_request"; request: ExitPlanRequest }
  | { type: "exit_plan_mode_resolved"; requestId: string }
  | { type: "enter_plan_mode"; sessionId: string }
  | { type: "plan_mode_changed"; sessionId: string; active: boolean; source: "initial" | "tool" | "permission" }
  | { type: "permission_mode_changed"; mode: VelmoraPermissionMode }
  /** Someone other than the scheduler has taken over an automation's session. */
  | { type: "automation_graduated" }
  | { type: "delegation_blocked"; delegationId: string; blockedEvent: DelegationBlockedEvent };

/** The body of "agent:stream:error", which comes before the completion of a failed run. */
export interface AgentStreamErrorPayload {
  sessionId: string;
  /** Shown to the user. */
  error: string;
  runGeneration?: number;
}

/** The body of "agent:stream:complete". What the run has said stands in the session's transcript by now. */
export interface AgentStreamCompletePayload {
  sessionId: string;
  triggeredBy?: AgentRunTrigger;
  stoppedByUser?: boolean;
  startedAt?: number;
  runGeneration?: number;
  /** Subtype and error texts of the run's result, when there was one. */
  resultSubtype?: string;
  resultErrors?: string[];
  /** Also when only the transcript says so. */
  hasFailed?: boolean;
  /** The run stays open for background tasks; another completion follows. */
  backgroundTasksPending?: boolean;
  session?: AgentSessionView;
}

/** The body of "agent:title-updated". */
export interface AgentTitleUpdate {
  sessionId: string;
  title: string;
}
