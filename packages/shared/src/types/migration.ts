// Files for backups and for sharing: what they can contain, and the steps of an export and an import.
import type { AgentWorkspace, McpServerStatus } from "./workspace.ts";

export type MigrationMode = "personal" | "share";

export type MigrationComponent = "sessions" | "skills" | "mcp" | "files";

interface ExportOptions {
  mode: MigrationMode;
  outputPath: string;
  /** If absent or empty, the file contains everything that is possible in this mode. */
  components?: MigrationComponent[];
  /** If absent, the file contains all sessions. */
  sessionIds?: string[];
}

export interface WorkspaceExportOptions extends ExportOptions {
  workspaceId: string;
}

export interface BackupExportOptions extends ExportOptions {
  /**
   * If absent, the file contains all workspaces with everything. If a list in a selection is absent, everything of that
   * kind is included.
   */
  workspaceSelections?: { workspaceId: string; skillSlugs?: string[]; mcpServerNames?: string[] }[];
}

export interface BackupExportResult {
  success: true;
  filePath: string;
  warnings?: string[];
}

export interface BackupExportPreview {
  workspace: AgentWorkspace | null;
  agentSessionCount: number;
  chatConversationCount: number;
  skillCount: number;
  hasMcp: boolean;
  estimatedComponents: MigrationComponent[];
}

export interface ShareExportPreview {
  workspaces: {
    workspace: AgentWorkspace;
    skills: { slug: string; name: string; enabled: boolean }[];
    /** The MCP servers. `shared` is the part that is exported: the command or the address, without secrets. */
    mcpServers: (McpServerStatus & { shared: string })[];
  }[];
  agentSessionCount: number;
  chatConversationCount: number;
}

export interface ImportWorkspacePreview {
  workspaceSlug: string;
  workspaceName: string;
  sourceKind?: string;
  skillNames: string[];
  mcpServerNames: string[];
  sessionCount: number;
  fileCount: number;
  existsLocally: boolean;
  localWorkspaceId?: string;
  projectNotSynced: boolean;
  /** The skills that a workspace with the same name already has, and those in the next list. */
  conflictingSkills: string[];
  /** Skills that would hide another one in the library, even if the workspace is new. */
  conflictingLibrarySkills: string[];
  conflictingMcpServers: string[];
}

/** An MCP server that starts a program of this machine, or connects to an address, as soon as it is used. */
export interface ImportedCommand {
  server: string;
  /** The workspace or the specialist to which the server belongs. */
  owner: string;
  /** The command or the address. */
  command: string;
}

export interface AttachedPathCheck {
  /** The path as it was stored on the other computer. */
  path: string;
  exists: boolean;
  suggested?: string;
}

export interface BackupImportPreview {
  /** Identifies this import when it is confirmed or cancelled. */
  importId: string;
  mode: MigrationMode;
  manifest: {
    mode: MigrationMode;
    version: string;
    exportedAt: number;
    sourcePlatform: string;
    components: MigrationComponent[];
  };
  workspaces: ImportWorkspacePreview[];
  agentSessionCount: number;
  // Only present in a personal backup
  agentCount?: number;
  memoryCount?: number;
  /** What the agent would know about the person in all sessions. */
  memories?: string[];
  crossPlatform: boolean;
  commands: ImportedCommand[];
  pathCheckResults: AttachedPathCheck[];
  /** What the file contains, but the import leaves out. */
  ignoredItems: string[];
  /** The first of the files that can't be created on this system. */
  skippedFiles: string[];
  skippedFileCount: number;
}

export interface BackupImportConfirmation {
  importId: string;
  /** What happens if a skill or an MCP server with the same name already exists. */
  conflictResolution: "overwrite" | "skip";
  workspaceMappings: {
    sourceSlug: string;
    action: "merge" | "create" | "skip";
    targetWorkspaceId?: string;
    newWorkspaceName?: string;
  }[];
  /**
   * True if the person has made this backup. Otherwise, nothing in it reaches the agent by itself: memories and
   * instructions aren't imported, and skills, specialists and MCP servers are switched off at first. In files for
   * sharing, the latter are always switched off.
   */
  isOwn?: boolean;
  /** The new path for each attached one. Null removes it. */
  pathMappings: Record<string, string | null>;
}

export interface BackupImportResult {
  success: true;
  workspaces: number;
  skills: number;
  sessions: number;
  files: number;
  agents: number;
  memories: number;
  /** Shown to the user. */
  notes: string[];
}
