// What a run needs of the rest of the core and a test replaces: models, tools, this machine, and the features that it
// calls.
import type {
  AgentRuntimeEnv,
  CustomToolDefinition,
  ProjectInstructionSource,
} from "@velmora/shared/types/agent-runtime.ts";
import type { AgentSessionMeta, MessageReferences } from "@velmora/shared/types/agent-session.ts";
import type { McpServerEntry } from "@velmora/shared/types/mcp.ts";
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import type { PersonRequest } from "@velmora/shared/types/personal-memory.ts";
import type { WindowsShellPreference } from "@velmora/shared/types/settings.ts";
import type { SpecialistSnapshot } from "@velmora/shared/types/specialist.ts";
import type { WorkflowControl } from "@velmora/shared/types/workflow.ts";
import type { OfficialModelAuthorizer } from "./contracts.ts";
import type { BuiltinToolContext, BuiltinTools } from "./run-tool-context.ts";
import type { TeamEdition } from "./team-edition.ts";

export interface RunServices {
  models: ModelServices;
  tools: ToolServices;
  inputs: InputServices;
  /** Records of the local usage log. */
  recordUsage(type: string, data: unknown, sessionId: string): void;
  readonly hooks: RunHooks;
}

export interface ModelServices {
  listModelChannels(): ModelChannel[];
  getModelChannel(id: string): ModelChannel | undefined;
  /** Gets a credential for the channel's model. The caller must release it. */
  authorizeOfficialModel: OfficialModelAuthorizer;
  /** Never fails. */
  releaseModelChannelKey(credential: string): Promise<void>;
  /** Sends one prompt for a short title. Null when the model gave none. */
  requestTitle(channel: ModelChannel, apiKey: string, modelId: string, prompt: string): Promise<string | null>;
  getEffectiveProxyUrl(): Promise<string | undefined>;
}

export interface ToolServices {
  buildPiBuiltinTools(context: BuiltinToolContext): Promise<BuiltinTools> | BuiltinTools;
  buildPiMcpTools(
    servers: Record<string, McpServerLaunchConfig>,
    proxyUrl?: string,
    use?: McpToolsUse,
  ): Promise<CustomToolDefinition[]>;
}

/** Who uses the tools of MCP servers. Connections that nobody uses any more are closed. */
export interface McpToolsUse {
  sessionId: string;
  /**
   * The workspace or specialist that the servers belong to. All of its servers must be given, since connections to
   * others may be closed.
   */
  owner: string;
  /** How long the run waits for the server, if that isn't ready. */
  patienceFor(server: string): McpPatience;
  /** Called once, with the servers that the run has to do without. */
  onMissing(servers: readonly MissingServer[]): void;
}

/**
 * "brief": the next message will have the server. "long": there won't be a next message. "afresh": the same, and a
 * server that has failed is tried again.
 */
export type McpPatience = "brief" | "long" | "afresh";

export interface MissingServer {
  server: string;
  /** Shown to the person. */
  reason: string;
  /** They can sign in to it through the browser. */
  wantsSignIn: boolean;
}

/** How a run reaches an MCP server. */
export type McpServerLaunchConfig =
  | {
      type: "stdio";
      command: string;
      args?: string[];
      env?: Record<string, string>;
      cwd?: string;
      required: false;
      startup_timeout_sec: number;
    }
  | { type: "http" | "sse"; url: string; headers?: Record<string, string>; required: false };

export interface InputServices {
  buildAgentRuntimeEnv(options: {
    processEnv: Record<string, string | undefined>;
    proxyUrl?: string;
    windowsShellPreference?: WindowsShellPreference;
  }): AgentRuntimeEnv;
  /** The instruction files from the project's root down. */
  resolveProjectInstructions(projectRoot: string): Promise<ProjectInstructions> | ProjectInstructions;
  /** On Windows, once the shells have been looked for. */
  getWindowsShells(): WindowsShells | undefined;
}

export interface ProjectInstructions {
  projectRoot: string;
  sources: ProjectInstructionSource[];
  diagnostics: { path: string; message: string }[];
}

export interface WindowsShells {
  gitBash: { available: boolean; error?: string | null };
  wsl: { available: boolean; error?: string | null };
}

/** The functions of features that a run, a session or a workspace calls. */
export interface RunHooks {
  specialists: SpecialistServices;
  delegation: DelegationServices;
  workflows: WorkflowServices;
  bots: BotServices;
  teams: TeamEdition;
  /** Deletes the scheduled tasks of a workspace that is being deleted. */
  deleteWorkspaceAutomations(workspaceId: string): void;
  /** Whether this scheduled task may run again. False if it was deleted, or was for a single time. */
  isLastingTask(automationId: string): boolean;
  /** What the task's failed run in this session is to be told if it is tried again: the time for which it was planned. */
  tellMissedTimes(automationId: string, sessionId: string): string;
  /** Stops what the session's agent is doing in the browser. */
  cancelBrowserSession(sessionId: string): void;
  /** Hides the hint for all sessions if none is given. */
  hideComputerUseOverlay(sessionId?: string): void;
  /**
   * Asks the personal service, which may take seconds. `requests` tells what the person has said in this run up to now;
   * it is absent if nobody is there. `earlierTexts` are the person's, from the whole session.
   */
  personalMemoryTurn(
    sessionId: string,
    requests?: () => PersonRequest[],
    earlierTexts?: () => Promise<string[]>,
  ): Promise<{ tools: CustomToolDefinition[]; prompt: string } | undefined>;
}

/** What the chat bots are told of sessions and workspaces. None of these fails. */
export interface BotServices {
  /** With the session mirror on, a new session gets its Feishu group. */
  ensureSessionMirror(session: AgentSessionMeta): void;
  renameSessionMirror(session: AgentSessionMeta): void;
  /** Resolves when the run's card is in the group, or after a few seconds at the latest. */
  startSessionMirrorRun(sessionId: string): Promise<void>;
  stopSessionMirrorRun(sessionId: string): void;
  /** The chats of sessions that were moved to another workspace go on there. */
  followMovedSessions(): void;
  /** Removes the chats' links to a workspace that is being deleted. */
  removeChatBindings(workspaceId: string, sessionIds: string[]): void;
}

export interface SpecialistServices {
  getSpecialistMcpServers(specialist: SpecialistSnapshot): Record<string, McpServerEntry>;
  /** False for the workspace's MCP servers, which specialists don't use. */
  isSpecialistToolAllowed(specialist: SpecialistSnapshot, workspaceSlug: string, toolName: string): boolean;
  /**
   * Returns what the user has to confirm before specialists or the skill library are changed, and the input that makes
   * exactly this change.
   */
  previewSpecialistWrite: WritePreviewer;
  previewSkillLibraryWrite: WritePreviewer;
}

export type WritePreviewer = (
  action: string,
  input: Record<string, unknown>,
  sessionId: string,
) => WritePreview | Promise<WritePreview>;

export interface WritePreview {
  confirmation: unknown;
  text: string;
  pinnedInput: Record<string, unknown>;
  /** Called if the change isn't made, to release what was kept for it. */
  discard?(): void;
}

export interface DelegationServices {
  startMentionedSpecialist(
    session: AgentSessionMeta,
    input: {
      agentIds: string[];
      messageUuid: string;
      message: string;
      /** The message as written, with the tokens of its chips. */
      rawMessage: string;
      references: MessageReferences;
      beforeStart?: () => void;
    },
  ): Promise<AgentSessionMeta>;
  buildMentionedSpecialistsPrompt(agentIds: string[], options: { collaborationAvailable: boolean }): string;
  /** Describes those replies of specialists that the agent doesn't know yet, to be sent along with the message. */
  tellSpecialistReplies(sessionId: string, message: { uuid?: string; joinsRun?: boolean }): string;
  resumePendingDelegation(childSessionId: string): Promise<void>;
  resumePendingDelegations(sessionId: string, exceptSessionIds: readonly string[]): Promise<void>;
}

export interface WorkflowServices {
  /** `childSessionIds` are the steps of all unfinished workflows of the session. */
  controlSession(
    sessionId: string,
    action: WorkflowControl,
  ): Promise<{ controlled: boolean; childSessionIds: string[] }>;
  /**
   * For a child session with a run that can be resumed. Returns true if it is a step of an unfinished workflow, which
   * then resumes or cancels it.
   */
  controlStep(sessionId: string, action: "cancel" | "resume"): Promise<boolean>;
  /** Describes the workflows that have stopped half-way, for the agent's next message. Empty if there are none. */
  tellUnfinished(sessionId: string): Promise<string>;
  /** Cancels the live workflow of which the session is a step. */
  cancelForStep(sessionId: string): Promise<boolean>;
}
