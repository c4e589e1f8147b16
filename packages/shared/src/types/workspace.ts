// Workspaces, which people see as projects: their record in the index, their MCP servers and attached paths, and
// everything that an agent can use in them.
import type { McpServerEntry, McpTransport } from "./mcp.ts";
import type { SkillMeta, UsableLibrarySkill } from "./skill.ts";

/** Whether the user's own project folder can be used right now. */
export type ProjectRootStatus = "available" | "not_directory" | "missing" | "unavailable";

/** A workspace in "agent-workspaces.json". Fields without a value aren't stored. */
export interface AgentWorkspace {
  /** The id by which sessions, scheduled tasks and bots refer to the workspace. */
  id: string;
  name: string;
  /** The name of the workspace's own folder, which never changes. */
  slug: string;
  /** The real path of the user's own project folder. Absent if the workspace has a folder of its own for its files. */
  projectRootPath?: string;
  /** Only present in lists of workspaces, and never stored. */
  projectRootStatus?: ProjectRootStatus;
  createdAt: number;
  updatedAt: number;

  // Written by the team edition only
  externalPath?: string;
  sourceKind?: "local-directory" | "project";
  projectId?: string;
  principalId?: string;
  companyId?: string;
  cloudWorkspaceId?: string;
  projectName?: string;
  projectStatus?: string;
  projectTarget?: unknown;
}

/** Only a name, or a name and a folder of the user in which agents work. */
export type CreateWorkspaceInput = string | { name: string; projectRootPath?: string };

/** The content of a workspace's "mcp.json". */
export interface WorkspaceMcpConfig {
  /** The servers by name. Their entries may have other fields, which aren't changed. */
  servers: Record<string, McpServerEntry>;
  /** For each built-in server, whether it is switched on in this workspace. */
  builtinMcpOverrides?: Record<string, boolean>;
}

export interface McpServerStatus {
  name: string;
  enabled: boolean;
  type: McpTransport;
}

export interface DescribedMcpServer extends McpServerStatus {
  /** What the server can do, or how it is reached. */
  description: string;
}

/** A tool of a built-in MCP server, as it is shown. */
export interface BuiltinMcpTool {
  name: string;
  description: string;
  readOnly?: boolean;
}

/** A built-in MCP server as seen from one workspace. */
export interface BuiltinMcpServerView {
  id: string;
  name: string;
  displayName: string;
  description: string;
  category: string;
  tools: BuiltinMcpTool[];
  /** Whether the user can switch the server on and off. */
  toggleable: boolean;
  enabled: boolean;
  available: boolean;
  availabilityReason?: string;
}

export interface InstructionFileSummary {
  exists: boolean;
  path: string;
  size: number;
  updatedAt?: number;
}

export interface AutoMemorySummary {
  directory: string;
  /** Whether the folder has its index file "MEMORY.md". */
  memoryMdExists: boolean;
  fileCount: number;
  totalSize: number;
  updatedAt?: number;
}

export interface WorkspaceMemorySummary {
  /** The instruction file "AGENTS.md" that agents read. */
  claudeMd: InstructionFileSummary;
  /**
   * The second file that agents read: "PROJECT.md" or, if the workspace uses a folder of the person's own, the
   * workspace's own "AGENTS.md".
   */
  secondFile?: InstructionFileSummary;
  /** Where agents keep notes between sessions. */
  autoMemory: AutoMemorySummary;
}

/** Everything that an agent can use in a workspace. */
export interface WorkspaceCapabilities {
  /** In the same order as in "mcp.json". */
  mcpServers: DescribedMcpServer[];
  builtinMcpServers: BuiltinMcpServerView[];
  /** The workspace's own skills, enabled ones first. */
  skills: SkillMeta[];
  /** Absent when there are none. */
  librarySkills?: UsableLibrarySkill[];
  memory: WorkspaceMemorySummary;
}

/** A git repository whose worktrees can be chosen for a session. */
export interface WorktreeRepo {
  name: string;
  repoPath: string;
  /** Empty if the repository was found in an attached folder. */
  worktreesPath: string;
  /** Repositories with lower numbers come first. If absent, the number is 99. */
  priority?: number;
}

/**
 * The content of a workspace's "config.json": paths of the user that its sessions can use in addition to the
 * workspace's files.
 */
export interface WorkspaceConfig {
  attachedDirectories?: string[];
  attachedFiles?: string[];
  worktreeRepos?: WorktreeRepo[];
}
