// What the builders of prompts are given: the facts of a run, and the functions with which they read the rest.
import type { VelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import type { ProjectInstructionSource } from "@velmora/shared/types/agent-runtime.ts";
import type { McpServerEntry } from "@velmora/shared/types/mcp.ts";
import type { SpecialistSnapshot } from "@velmora/shared/types/specialist.ts";
import type { UserProfile } from "@velmora/shared/types/user-profile.ts";
import type { AgentWorkspace, WorkspaceMcpConfig } from "@velmora/shared/types/workspace.ts";

export interface SystemPromptContext {
  sessionId: string;
  /** The office runtime's Python, when the program carries one. */
  bundledOfficePythonPath?: string;
  /** Name and slug of the session's workspace. The slug alone gives the paths of the session. */
  workspaceName?: string;
  workspaceSlug?: string;
  /** The folder of a workspace that lives outside the data folder (team edition). */
  externalWorkspacePath?: string;
  /** The cloud project behind that workspace (team edition). */
  projectContext?: { id: string; name: string; status?: string; target?: unknown };
  agentCwd?: string;
  permissionMode?: VelmoraPermissionMode;
  collaborationAvailable?: boolean;
  workflowAvailable?: boolean;
  /** The run has the tools for scheduled tasks. */
  automationAvailable?: boolean;
  /** Nobody sits in front of it. */
  isUnattended?: boolean;
  computerUseEnabled?: boolean;
  currentModelId?: string;
  specialist?: SpecialistSnapshot;
  teamAgent?: TeamAgentPrompt;
  /** The instruction files found from the project's root down. */
  legacyProjectInstructions?: readonly ProjectInstructionSource[];
}

/** A cloud agent's role, and what stands for its skills and MCP servers on this machine (team edition). */
export interface TeamAgentPrompt {
  systemPrompt: string;
  skillMappings: Readonly<Record<string, string>>;
  mcpMappings: Readonly<Record<string, { kind: string; localId: string }>>;
}

export interface DynamicContextInput {
  workspaceName?: string;
  workspaceSlug?: string;
  agentCwd?: string;
  /** Given whenever the session has a specialist, also when it has no servers: the workspace's are then left out. */
  specialistMcpServers?: Readonly<Record<string, McpServerEntry>>;
  /** The servers that a team agent may use. */
  allowedMcpServerNames?: readonly string[];
}

/** None of these may create a folder. */
export interface PromptBuilderDependencies {
  getUserProfile(): UserProfile;
  getAgentWorkspaceBySlug(slug: string): AgentWorkspace | undefined;
  getProjectFilesPath(slug: string): string;
  getWorkspaceMcpConfig(slug: string): WorkspaceMcpConfig;
  readWorkspaceProjectFile(slug: string): string | undefined;
  getAgentWorkspacesRoot(): string;
  getSdkConfigDir(): string;
  /** Absent until the skill library has been set up. */
  getSkillLibrarySkillsDir(): string | undefined;
}
