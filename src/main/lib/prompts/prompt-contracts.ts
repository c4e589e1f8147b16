// What the prompts are made from: the facts of a run, and functions to read the rest.
import type { VelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import type { ProjectInstructionSource } from "@velmora/shared/types/agent-runtime.ts";
import type { McpServerEntry } from "@velmora/shared/types/mcp.ts";
import type { SpecialistSnapshot } from "@velmora/shared/types/specialist.ts";
import type { UserProfile } from "@velmora/shared/types/user-profile.ts";
import type { AgentWorkspace, WorkspaceMcpConfig } from "@velmora/shared/types/workspace.ts";

export interface SystemPromptContext {
  sessionId: string;
  /** The Python program for office files, if it comes with the program. */
  bundledOfficePythonPath?: string;
  /** The name and the slug of the session's workspace. The slug is enough to find the session's folders. */
  workspaceName?: string;
  workspaceSlug?: string;
  /** The folder of a workspace outside the data folder (team edition). */
  externalWorkspacePath?: string;
  /** The cloud project of that workspace (team edition). */
  projectContext?: { id: string; name: string; status?: string; target?: unknown };
  agentCwd?: string;
  permissionMode?: VelmoraPermissionMode;
  collaborationAvailable?: boolean;
  workflowAvailable?: boolean;
  /** True if the run has the tools for scheduled tasks. */
  automationAvailable?: boolean;
  /** True if a scheduled task has begun the session. */
  isFromTask?: boolean;
  /** True if nobody is there to answer. */
  isUnattended?: boolean;
  computerUseEnabled?: boolean;
  currentModelId?: string;
  /** True if the model can't see pictures. */
  isBlind?: boolean;
  specialist?: SpecialistSnapshot;
  teamAgent?: TeamAgentPrompt;
  /** The instruction files, from the project's root down. */
  legacyProjectInstructions?: readonly ProjectInstructionSource[];
}

/** The role of a team's agent, and which local skills and MCP servers belong to it (team edition). */
export interface TeamAgentPrompt {
  systemPrompt: string;
  skillMappings: Readonly<Record<string, string>>;
  mcpMappings: Readonly<Record<string, { kind: string; localId: string }>>;
}

export interface DynamicContextInput {
  workspaceName?: string;
  workspaceSlug?: string;
  agentCwd?: string;
  /**
   * Present if the session has a specialist, even if that has no servers. The workspace's servers are left out then.
   */
  specialistMcpServers?: Readonly<Record<string, McpServerEntry>>;
  /** The servers that a team's agent may use. */
  allowedMcpServerNames?: readonly string[];
  /** Those that are switched on but couldn't be reached. */
  missingMcpServerNames?: readonly string[];
}

/** None of these functions may create a folder. */
export interface PromptBuilderDependencies {
  getUserProfile(): UserProfile;
  getAgentWorkspaceBySlug(slug: string): AgentWorkspace | undefined;
  getWorkspaceFilesPath(slug: string): string;
  getWorkspaceMcpConfig(slug: string): WorkspaceMcpConfig;
  readWorkspaceProjectFile(slug: string): string | undefined;
  getAgentWorkspacesRoot(): string;
  getSdkConfigDir(): string;
  /** Undefined until the skill library is ready. */
  getSkillLibrarySkillsDir(): string | undefined;
}
