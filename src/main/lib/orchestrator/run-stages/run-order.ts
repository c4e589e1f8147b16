// The records that a run is handed through its stages: what the orchestrator works with, what was asked for, and what was
// found out about it.
import type { VelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { CustomToolDefinition } from "@velmora/shared/types/agent-runtime.ts";
import type { AgentSendMessageInput, AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import type { ActiveRun } from "../../run/active-run.ts";
import type { AgentAdapter } from "../../run/agent-adapter.ts";
import type { AgentEventBus, AskUserService, ExitPlanService, PermissionService } from "../../run/contracts.ts";
import type { RunServices } from "../../run/run-needs.ts";
import type { TeamAgentRuntime } from "../../run/team-agent-runtime.ts";
import type { SessionStore } from "../../sessions/session-store.ts";
import type { SessionTitles } from "../../sessions/title-generation.ts";
import type { RunCredential } from "./run-credential.ts";

export interface OrchestratorNeeds {
  adapter: AgentAdapter;
  events: AgentEventBus;
  sessions: SessionStore;
  titles: SessionTitles;
  services: RunServices;
  permissions: PermissionService;
  questions: AskUserService;
  plans: ExitPlanService;
  /** A credential for the channel's model. Whoever asks gives it back. */
  authorizeOfficialModel(channelId: string, sessionId: string): Promise<string>;
}

/** The runs in progress. */
export interface RunRegistry {
  isActive(sessionId: string): boolean;
  reserveRunGeneration(sessionId: string): number;
  register(run: ActiveRun): void;
  isRegistered(run: ActiveRun): boolean;
  /** Leaves the run of a later start alone. */
  release(run: ActiveRun): void;
  /** For the rest of the run. */
  switchMode(run: ActiveRun, mode: VelmoraPermissionMode): Promise<void>;
}

export interface MessageRequest {
  input: AgentSendMessageInput;
  /** Aborted when the user stops this start. */
  stop: AbortSignal;
  /** Aborted when the user, or the end of the program, pauses it. */
  pause: AbortSignal;
  callbacks: AgentRunCallbacks;
  teamRuntime?: TeamAgentRuntime;
  extraTools?: readonly CustomToolDefinition[];
}

/** The message as it stands in the transcript. A resumed run has none of its own. */
export interface RunMessage {
  text: string;
  uuid?: string;
}

/** What the checks before a run have found. */
export interface CheckedRun {
  workspace: AgentWorkspace | undefined;
  channel: ModelChannel;
  apiKey: string;
}

export interface RunOrder extends MessageRequest, CheckedRun {
  run: ActiveRun;
  session: AgentSessionMeta;
  message: RunMessage;
  credential: RunCredential;
}

// --- What whoever started the run is told ------------------------------------------------------------------------------

export interface AgentRunCallbacks {
  /** The user's message is saved; for a resumed run: the run is registered. */
  onRunStarted?(run: {
    startedAt: number;
    runGeneration: number;
    userMessage?: string;
    userMessageUuid?: string;
  }): void;
  /** The user should be told. `onComplete` follows. */
  onError(text: string, details: { runGeneration?: number }): void;
  /** Exactly once. `readMessages` gives the run's own from the transcript, its request included. */
  onComplete(readMessages: () => SDKMessage[], details: RunCompletionDetails): void;
  onTitleUpdated?(title: string): void;
}

export interface RunCompletionDetails {
  stoppedByUser?: boolean;
  startedAt?: number;
  runGeneration?: number;
  resultSubtype?: string;
  resultErrors?: string[];
  /** The run stays open; another completion follows. */
  backgroundTasksPending?: boolean;
  /** Why the run has failed, also when the transcript alone tells the user. Pages don't get it. */
  errorText?: string;
}
