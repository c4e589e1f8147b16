// Workspaces, shown to the user as projects: their index record, their MCP servers, their attached paths, and the view
// of everything that an agent can use in them.
import type { McpServerEntry, McpTransport } from "./mcp.ts";
import type { SkillMeta, UsableLibrarySkill } from "./skill.ts";

/** Whether the user's own project folder can be used right now. */
export type ProjectRootStatus = "available" | "not_directory" | "missing" | "unavailable";

/** One workspace of "agent-workspaces.json". A field without a value is not written. */
export interface AgentWorkspace {
  /** What sessions, automations and bot bindings store as `workspaceId`. */
  id: string;
  name: string;
  /** The name of the workspace's own folder; never changes. */
  slug: string;
  /** The user's own project folder, as its real path; absent when the workspace keeps its files itself. */
  projectRootPath?: string;
  /** Added when workspaces are listed, never stored. */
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

/** A name alone, or with a folder of the user to work in. */
export type CreateWorkspaceInput = string | { name: string; projectRootPath?: string };

/** A workspace's "mcp.json". */
export interface WorkspaceMcpConfig {
  /** By server name. Entries may hold further members, which stay as they are. */
  servers: Record<string, McpServerEntry>;
  /** Built-in server id to whether it is on in this workspace. */
  builtinMcpOverrides?: Record<string, boolean>;
}

export interface McpServerStatus {
  name: string;
  enabled: boolean;
  type: McpTransport;
}

export interface DescribedMcpServer extends McpServerStatus {
  /** What it can do, or how it is reached. */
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
  /** Whether the user may switch it. */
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
  /** What they read beside it: "PROJECT.md", or in a folder of the person's own the workspace's "AGENTS.md". */
  secondFile?: InstructionFileSummary;
  /** Where agents keep notes between sessions. */
  autoMemory: AutoMemorySummary;
}

/** Everything that an agent can use in a workspace. */
export interface WorkspaceCapabilities {
  /** In the order of "mcp.json". */
  mcpServers: DescribedMcpServer[];
  builtinMcpServers: BuiltinMcpServerView[];
  /** The workspace's own skills, enabled ones first. */
  skills: SkillMeta[];
  /** Absent when there are none. */
  librarySkills?: UsableLibrarySkill[];
  memory: WorkspaceMemorySummary;
}

/** A git repository whose worktrees a session may choose. */
export interface WorktreeRepo {
  name: string;
  repoPath: string;
  /** Empty for repositories found under attached folders. */
  worktreesPath: string;
  /** Lower comes first; absent counts as 99. */
  priority?: number;
}

/** A workspace's "config.json": paths of the user that its sessions may use besides the workspace's files. */
export interface WorkspaceConfig {
  attachedDirectories?: string[];
  attachedFiles?: string[];
  worktreeRepos?: WorktreeRepo[];
}
