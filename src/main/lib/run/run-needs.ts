// What a run needs of the rest of the core and a test replaces: models, tools, this machine, and the features that it calls.
import type {
  AgentRuntimeEnv,
  CustomToolDefinition,
  ProjectInstructionSource,
} from "@velmora/shared/types/agent-runtime.ts";
import type { AgentSessionMeta, MessageReferences } from "@velmora/shared/types/agent-session.ts";
import type { McpServerEntry } from "@velmora/shared/types/mcp.ts";
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import type { WindowsShellPreference } from "@velmora/shared/types/settings.ts";
import type { SpecialistSnapshot } from "@velmora/shared/types/specialist.ts";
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
  listChannels(): ModelChannel[];
  getChannelById(id: string): ModelChannel | undefined;
  /** A credential for the channel's model. Whoever asks releases it. */
  authorizeOfficialModel: OfficialModelAuthorizer;
  /** Never fails. */
  releaseChannelRuntimeApiKey(credential: string): Promise<void>;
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

/** Who wants the tools of MCP servers. */
export interface McpToolsUse {
  sessionId: string;
  /** Whose entries these are, all of them. */
  owner: string;
  onUnavailable(server: string, reason: string): void;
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

/** Where a run, a session or a project calls the features. */
export interface RunHooks {
  specialists: SpecialistServices;
  delegation: DelegationServices;
  bots: BotServices;
  teams: TeamEdition;
  /** Of a project that is being deleted. */
  deleteProjectAutomations(workspaceId: string): void;
  controlSessionWorkflows(
    sessionId: string,
    action: "cancel" | "pause" | "resume",
  ): Promise<{ controlled: boolean; childSessionIds: string[] }>;
  /** For a child that waits to be resumed. Whether it is a step of an unfinished workflow, which then has seen to it. */
  controlWorkflowOfStep(sessionId: string, action: "cancel" | "resume"): Promise<boolean>;
  /** Cancels the live workflow of which the session is a step. */
  cancelWorkflowForChild(sessionId: string): Promise<boolean>;
  /** Ends what the session's agent does in the browser. */
  cancelBrowserSession(sessionId: string): void;
  /** Without a session: of all. */
  hideComputerUseOverlay(sessionId?: string): void;
  /** Asks the personal service, which may take seconds. */
  personalMemoryTurn(
    sessionId: string,
    messageId: string,
    userText: string,
    interactive: boolean,
    earlierReply?: string,
  ): Promise<{ tools: CustomToolDefinition[]; prompt: string } | undefined>;
}

/** What the chat bots are told of sessions and projects. None of these fails. */
export interface BotServices {
  /** With work sync on, a new session gets its Feishu group. */
  ensureSessionMirror(session: AgentSessionMeta): void;
  renameSessionMirror(session: AgentSessionMeta): void;
  /** Resolves when the run's card stands in the group, at the latest after a few seconds. */
  startSessionMirrorRun(sessionId: string): Promise<void>;
  stopSessionMirrorRun(sessionId: string): void;
  /** Of a project that is being deleted. */
  removeChatBindings(workspaceId: string, sessionIds: string[]): void;
}

export interface SpecialistServices {
  getSpecialistMcpServers(specialist: SpecialistSnapshot): Record<string, McpServerEntry>;
  /** A specialist has no use of the workspace's MCP servers. */
  isSpecialistToolAllowed(specialist: SpecialistSnapshot, workspaceSlug: string, toolName: string): boolean;
  /** What the user confirms before specialists or the skill library are changed, and the input that does exactly that. */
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
  /** The write will not be made: lets go of what was kept for it. */
  discard?(): void;
}

export interface DelegationServices {
  startMentionedSpecialist(
    session: AgentSessionMeta,
    input: {
      agentIds: string[];
      messageUuid: string;
      message: string;
      /** With the tokens of its chips. */
      rawMessage: string;
      references: MessageReferences;
      beforeStart?: () => void;
    },
  ): Promise<AgentSessionMeta>;
  buildMentionedSpecialistsPrompt(agentIds: string[], options: { collaborationAvailable: boolean }): string;
  /** What the message brings the agent of its specialists' replies: those that it doesn't know. */
  tellSpecialistReplies(sessionId: string, message: { uuid?: string; joinsRun?: boolean }): string;
  resumePendingDelegation(childSessionId: string): Promise<void>;
  resumePendingDelegations(sessionId: string, exceptSessionIds: readonly string[]): Promise<void>;
}
