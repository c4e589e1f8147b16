// The records that a run is handed through its stages: what the orchestrator works with, what was asked for, and what
// was found out about it.
import type { CustomToolDefinition } from "@velmora/shared/types/agent-runtime.ts";
import type { AgentSendMessageInput, AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import type { ActiveRun } from "../../run/active-run.ts";
import type { AgentAdapter } from "../../run/agent-adapter.ts";
import type { AgentEventBus, AskUserService, ExitPlanService, PermissionService } from "../../run/contracts.ts";
import type { RunServices } from "../../run/run-needs.ts";
import type { RunBinding } from "../../run/team-edition.ts";
import type { SessionStore } from "../../sessions/session-store.ts";
import type { SessionTitles } from "../../sessions/title-generation.ts";
import type { RunReporter } from "../run-reporter.ts";
import type { RunCredential } from "./credential.ts";

/** What every run works with; made once, at start. */
export interface OrchestratorNeeds {
  adapter: AgentAdapter;
  events: AgentEventBus;
  sessions: SessionStore;
  titles: SessionTitles;
  services: RunServices;
  permissions: PermissionService;
  questions: AskUserService;
  plans: ExitPlanService;
  /** Gets a credential for the channel's model. The caller must release it. */
  authorizeOfficialModel(channelId: string, sessionId: string): Promise<string>;
}

/** A message that is to be run. */
export interface MessageRequest {
  input: AgentSendMessageInput;
  /** Aborted when the user stops this start. */
  stop: AbortSignal;
  /** Aborted when the user, or the end of the program, pauses it. */
  pause: AbortSignal;
  reporter: RunReporter;
  binding: RunBinding;
  extraTools?: readonly CustomToolDefinition[];
}

/**
 * The message as it is in the transcript. Without a uuid, the run has no message of its own there, as when it is
 * resumed.
 */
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

/** A checked message, with all that is needed to run it. */
export interface RunOrder extends MessageRequest, CheckedRun {
  run: ActiveRun;
  session: AgentSessionMeta;
  message: RunMessage;
  credential: RunCredential;
}
