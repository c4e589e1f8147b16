// Backup and share files: what they can hold, and the steps of an export and an import.
import type { AgentWorkspace, McpServerStatus } from "./workspace.ts";

export type MigrationMode = "personal" | "share";

export type MigrationComponent = "sessions" | "skills" | "mcp" | "files";

interface ExportOptions {
  mode: MigrationMode;
  outputPath: string;
  /** All that the mode offers when absent or empty. */
  components?: MigrationComponent[];
  /** All sessions when absent. */
  sessionIds?: string[];
}

export interface WorkspaceExportOptions extends ExportOptions {
  workspaceId: string;
}

export interface BackupExportOptions extends ExportOptions {
  /** Every workspace with everything when absent; an absent list inside a selection means all. */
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
    /** What travels of a server: its command or address, without the secrets. */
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
  /** Those that the workspace of the same name has, and those below. */
  conflictingSkills: string[];
  /** Would hide another skill of the library, also in a new workspace. */
  conflictingLibrarySkills: string[];
  conflictingMcpServers: string[];
}

/** An MCP server that starts a program of this machine, or connects to an address, as soon as it is used. */
export interface ImportedCommand {
  server: string;
  /** The workspace or the specialist that has the server. */
  owner: string;
  /** Or the address. */
  command: string;
}

export interface AttachedPathCheck {
  /** As the other machine stored it. */
  path: string;
  exists: boolean;
  suggested?: string;
}

export interface BackupImportPreview {
  /** Names this import when it is confirmed or cancelled. */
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
  // Only in a personal backup
  agentCount?: number;
  memoryCount?: number;
  /** What the agent would know of the person in every session. */
  memories?: string[];
  crossPlatform: boolean;
  commands: ImportedCommand[];
  pathCheckResults: AttachedPathCheck[];
  /** What the file holds and the import leaves out. */
  ignoredItems: string[];
  /** The first files that this system can't create. */
  skippedFiles: string[];
  skippedFileCount: number;
}

export interface BackupImportConfirmation {
  importId: string;
  /** What happens to skills and MCP servers that exist here under the same name. */
  conflictResolution: "overwrite" | "skip";
  workspaceMappings: {
    sourceSlug: string;
    action: "merge" | "create" | "skip";
    targetWorkspaceId?: string;
    newWorkspaceName?: string;
  }[];
  /**
   * The person made this backup. Otherwise nothing of it reaches the agent by itself: memories and instructions stay out, and
   * skills, specialists and MCP servers arrive switched off, as those of a share package always do.
   */
  isOwn?: boolean;
  /** Attached path to a choice; null drops the path. */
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
