// Everything about agent sessions: their records, runs, questions and queues, and the workspaces, skills, files and
// browser that they use.
import type { VelmoraPermissionMode } from "../config/permission-modes.ts";
import type { SDKMessage } from "../types/agent-message.ts";
import type {
  AgentEnqueueMessageInput,
  AgentQueueMessageInput,
  AgentRuntime,
  AgentSendMessageInput,
  AgentSessionMeta,
  AgentSessionSearchHit,
  AgentSessionSnapshot,
  AgentSubmitResult,
  AskUserResponse,
  ExitPlanResponse,
  ForkSessionInput,
  GenerateAgentTitleInput,
  MoveQueuedMessageInput,
  MoveSessionToWorkspaceInput,
  PendingAgentRequests,
  PermissionResponse,
  QueuedAgentMessage,
  QueuedMessageStatus,
  RewindSessionInput,
  RewindSessionResult,
  SessionReferenceResult,
  SessionReferenceSearchInput,
} from "../types/agent-session.ts";
import type {
  AgentStreamCompletePayload,
  AgentStreamErrorPayload,
  AgentStreamEvent,
  AgentTitleUpdate,
} from "../types/agent-stream.ts";
import type {
  DirectoryEntry,
  FileAccess,
  FileOrFolderPickResult,
  FileSearchResult,
  PathTypes,
  PickedDirectory,
  SavedFile,
  SaveFilesToSessionInput,
  SaveFilesToWorkspaceInput,
  SessionMediaEntry,
} from "../types/files.ts";
import type {
  BrowserClosedNotice,
  BrowserLayout,
  BrowserState,
  BrowserTabInput,
  CreateBrowserTabInput,
  NavigateBrowserInput,
} from "../types/managed-browser.ts";
import type { McpServerEntry, McpServerTestResult } from "../types/mcp.ts";
import type { ReasoningCapability, ReasoningLevel } from "../types/model-channel.ts";
import type {
  BulkImportSummary,
  FileReadResult,
  FileTreeNode,
  SkillImportSelection,
  SkillMeta,
  WorkspaceSkillGroup,
} from "../types/skill.ts";
import type {
  AgentWorkspace,
  CreateWorkspaceInput,
  WorkspaceCapabilities,
  WorkspaceMcpConfig,
  WorkspaceMemorySummary,
  WorktreeRepo,
} from "../types/workspace.ts";
import type { Nothing } from "./nothing.ts";

export const AGENT_IPC_CHANNELS = {
  CLEAR_COMPLETION_STATE: "agent:confirm-working-done",
  STOP_AGENT: "agent:stop",
  PAUSE_AGENT: "agent:pause",
  RESUME_AGENT: "agent:resume",

  // Sessions
  LIST_SESSIONS: "agent:list-sessions",
  LIST_ACTIVE_SESSIONS: "agent:list-active-sessions",
  LIST_ARCHIVED_SESSIONS: "agent:list-archived-sessions",
  COUNT_ARCHIVED_SESSIONS: "agent:count-archived-sessions",
  CREATE_SESSION: "agent:create-session",
  ACTIVE_SESSIONS_SNAPSHOT: "agent:active-sessions-snapshot",
  GET_QUEUED_MESSAGES: "agent:get-queued-messages",
  GET_SDK_MESSAGES: "agent:get-sdk-messages",
  UPDATE_TITLE: "agent:update-title",
  UPDATE_SESSION_MODEL: "agent:update-session-model",
  SET_ACTIVE_WORKTREE: "agent:set-active-worktree",
  DELETE_SESSION: "agent:delete-session",
  MIGRATE_CHAT_TO_AGENT: "agent:migrate-chat-to-agent",
  TOGGLE_PIN: "agent:toggle-pin",
  TOGGLE_STAR: "agent:toggle-star",
  TOGGLE_ARCHIVE: "agent:toggle-archive",
  SEARCH_MESSAGES: "agent:search-messages",
  SEARCH_SESSION_REFERENCES: "agent:search-session-references",
  MOVE_SESSION_TO_WORKSPACE: "agent:move-session-to-workspace",
  FORK_SESSION: "agent:fork-session",
  REWIND_SESSION: "agent:rewind-session",

  // Workspaces
  LIST_WORKSPACES: "agent:list-workspaces",
  CREATE_WORKSPACE: "agent:create-workspace",
  ENSURE_PROJECT_WORKSPACE: "agent:ensure-project-workspace",
  CREATE_PROJECT: "agent:create-project",
  UPDATE_WORKSPACE: "agent:update-workspace",
  RELINK_WORKSPACE_PROJECT_ROOT: "agent:relink-workspace-project-root",
  RESTORE_WORKSPACE_PROJECT_ROOT: "agent:restore-workspace-project-root",
  DELETE_WORKSPACE: "agent:delete-workspace",
  REORDER_WORKSPACES: "agent:reorder-workspaces",

  // Runs
  GENERATE_TITLE: "agent:generate-title",
  SEND_MESSAGE: "agent:send-message",
  SET_VISIBLE_STREAM_SESSION: "agent:set-visible-stream-session",

  // Managed browser
  OPEN_BROWSER: "agent:open-browser",
  LIST_BROWSER_TABS: "agent:list-browser-tabs",
  CREATE_BROWSER_TAB: "agent:create-browser-tab",
  SELECT_BROWSER_TAB: "agent:select-browser-tab",
  CLOSE_BROWSER_TAB: "agent:close-browser-tab",
  GET_BROWSER_STATE: "agent:get-browser-state",
  SET_BROWSER_LAYOUT: "agent:set-browser-layout",
  MINIMIZE_BROWSER: "agent:minimize-browser",
  NAVIGATE_BROWSER: "agent:navigate-browser",
  GO_BACK_BROWSER: "agent:go-back-browser",
  GO_FORWARD_BROWSER: "agent:go-forward-browser",
  RELOAD_BROWSER: "agent:reload-browser",
  CLOSE_BROWSER: "agent:close-browser",

  // Capabilities, MCP servers and skills of a workspace
  GET_CAPABILITIES: "agent:get-capabilities",
  GET_MCP_CONFIG: "agent:get-mcp-config",
  SAVE_MCP_CONFIG: "agent:save-mcp-config",
  TEST_MCP_SERVER: "agent:test-mcp-server",
  SET_BUILTIN_MCP_ENABLED: "agent:set-builtin-mcp-enabled",
  GET_SKILLS: "agent:get-skills",
  GET_SKILLS_DIR: "agent:get-skills-dir",
  DELETE_SKILL: "agent:delete-skill",
  TOGGLE_SKILL: "agent:toggle-skill",
  GET_OTHER_WORKSPACE_SKILLS: "agent:get-other-workspace-skills",
  GET_DEFAULT_SKILL_SLUGS: "agent:get-default-skill-slugs",
  IMPORT_SKILL_FROM_WORKSPACE: "agent:import-skill-from-workspace",
  BATCH_IMPORT_SKILLS_FROM_WORKSPACES: "agent:batch-import-skills-from-workspaces",
  UPDATE_SKILL_FROM_SOURCE: "agent:update-skill-from-source",
  READ_SKILL_CONTENT: "agent:read-skill-content",
  WRITE_SKILL_CONTENT: "agent:write-skill-content",
  LIST_SKILL_FILES: "agent:list-skill-files",
  READ_SKILL_FILE: "agent:read-skill-file",
  WRITE_SKILL_FILE: "agent:write-skill-file",
  CREATE_SKILL_ENTRY: "agent:create-skill-entry",
  DELETE_SKILL_ENTRY: "agent:delete-skill-entry",
  RENAME_SKILL_ENTRY: "agent:rename-skill-entry",

  // Instruction and memory files of a workspace
  GET_WORKSPACE_MEMORY_SUMMARY: "agent:get-workspace-memory-summary",
  READ_WORKSPACE_CLAUDE_MD: "agent:read-workspace-claude-md",
  WRITE_WORKSPACE_CLAUDE_MD: "agent:write-workspace-claude-md",
  LIST_WORKSPACE_AUTO_MEMORY_FILES: "agent:list-workspace-auto-memory-files",
  READ_WORKSPACE_AUTO_MEMORY_FILE: "agent:read-workspace-auto-memory-file",
  WRITE_WORKSPACE_AUTO_MEMORY_FILE: "agent:write-workspace-auto-memory-file",

  // Files, folders and attachments
  SAVE_FILES_TO_SESSION: "agent:save-files-to-session",
  LIST_SESSION_MEDIA: "agent:list-session-media",
  SAVE_FILES_TO_WORKSPACE: "agent:save-files-to-workspace",
  GET_WORKSPACE_FILES_PATH: "agent:get-workspace-files-path",
  OPEN_FOLDER_DIALOG: "agent:open-folder-dialog",
  OPEN_FILE_OR_FOLDER_DIALOG: "agent:open-file-or-folder-dialog",
  ATTACH_DIRECTORY: "agent:attach-directory",
  DETACH_DIRECTORY: "agent:detach-directory",
  ATTACH_FILE: "agent:attach-file",
  DETACH_FILE: "agent:detach-file",
  ATTACH_WORKSPACE_DIRECTORY: "agent:attach-workspace-directory",
  DETACH_WORKSPACE_DIRECTORY: "agent:detach-workspace-directory",
  ATTACH_WORKSPACE_FILE: "agent:attach-workspace-file",
  DETACH_WORKSPACE_FILE: "agent:detach-workspace-file",
  GET_WORKSPACE_DIRECTORIES: "agent:get-workspace-directories",
  GET_WORKSPACE_ATTACHED_FILES: "agent:get-workspace-attached-files",
  GET_WORKTREE_REPOS: "agent:get-worktree-repos",
  ADD_WORKTREE_REPO: "agent:add-worktree-repo",
  REMOVE_WORKTREE_REPO: "agent:remove-worktree-repo",
  GET_SESSION_PATH: "agent:get-session-path",
  LIST_DIRECTORY: "agent:list-directory",
  DELETE_FILE: "agent:delete-file",
  OPEN_FILE: "agent:open-file",
  SHOW_IN_FOLDER: "agent:show-in-folder",
  OPEN_FOLDER_IN_TERMINAL: "agent:open-folder-in-terminal",
  RENAME_FILE: "agent:rename-file",
  MOVE_FILE: "agent:move-file",
  LIST_ATTACHED_DIRECTORY: "agent:list-attached-directory",
  SHOW_ATTACHED_IN_FOLDER: "agent:show-attached-in-folder",
  RENAME_ATTACHED_FILE: "agent:rename-attached-file",
  MOVE_ATTACHED_FILE: "agent:move-attached-file",
  CHECK_PATHS_TYPE: "agent:check-paths-type",
  READ_ATTACHED_FILE: "agent:read-attached-file",
  SEARCH_WORKSPACE_FILES: "agent:search-workspace-files",
  WRITE_CLIPBOARD_PREVIEW: "agent:write-clipboard-preview",

  // Approvals, modes and the queue
  PERMISSION_RESPOND: "agent:permission:respond",
  UPDATE_SESSION_PERMISSION_MODE: "agent:update-session-permission-mode",
  UPDATE_SESSION_AGENT_RUNTIME: "agent:update-session-agent-runtime",
  UPDATE_SESSION_CODEX_FAST_MODE: "agent:update-session-codex-fast-mode",
  GET_PI_REASONING_CAPABILITY: "agent:get-pi-reasoning-capability",
  UPDATE_SESSION_REASONING_LEVEL: "agent:update-session-reasoning-level",
  ASK_USER_RESPOND: "agent:ask-user:respond",
  EXIT_PLAN_MODE_RESPOND: "agent:exit-plan-mode:respond",
  QUEUE_MESSAGE: "agent:queue-message",
  SUBMIT_OR_ENQUEUE_MESSAGE: "agent:submit-or-enqueue-message",
  ENQUEUE_QUEUED_MESSAGE: "agent:enqueue-queued-message",
  CANCEL_QUEUED_MESSAGE: "agent:cancel-queued-message",
  MOVE_QUEUED_MESSAGE: "agent:move-queued-message",
  GET_PENDING_REQUESTS: "agent:get-pending-requests",

  // Events
  STREAM_EVENT: "agent:stream:event",
  STREAM_COMPLETE: "agent:stream:complete",
  STREAM_ERROR: "agent:stream:error",
  TITLE_UPDATED: "agent:title-updated",
  BROWSER_STATE_CHANGED: "agent:browser-state-changed",
  CAPABILITIES_CHANGED: "agent:capabilities-changed",
  WORKSPACE_FILES_CHANGED: "agent:workspace-files-changed",
  QUEUED_MESSAGE_STATUS: "agent:queued-message-status",
} as const;

export interface AgentRequests {
  // Sessions
  "agent:list-sessions": { args: []; reply: AgentSessionMeta[] };
  "agent:list-active-sessions": { args: []; reply: AgentSessionMeta[] };
  "agent:list-archived-sessions": { args: []; reply: AgentSessionMeta[] };
  "agent:count-archived-sessions": { args: []; reply: number };
  "agent:create-session": {
    args: [title?: string, channelId?: string, workspaceId?: string, modelId?: string];
    reply: AgentSessionMeta;
  };
  "agent:active-sessions-snapshot": { args: []; reply: AgentSessionSnapshot[] };
  "agent:get-queued-messages": { args: [sessionId: string]; reply: QueuedAgentMessage[] };
  "agent:get-sdk-messages": { args: [id: string, sinceUuid?: string]; reply: SDKMessage[] };
  "agent:update-title": { args: [id: string, title: string]; reply: AgentSessionMeta };
  "agent:update-session-model": { args: [id: string, channelId?: string, modelId?: string]; reply: AgentSessionMeta };
  "agent:set-active-worktree": {
    args: [input: { sessionId: string; worktreePath: string | null }];
    reply: AgentSessionMeta;
  };
  "agent:delete-session": { args: [id: string]; reply: Nothing };
  "agent:migrate-chat-to-agent": { args: [conversationId: string, agentSessionId: string]; reply: Nothing };
  "agent:toggle-pin": { args: [id: string]; reply: AgentSessionMeta };
  "agent:toggle-star": { args: [id: string]; reply: AgentSessionMeta };
  "agent:confirm-working-done": { args: [id: string]; reply: AgentSessionMeta };
  "agent:toggle-archive": { args: [id: string]; reply: AgentSessionMeta };
  "agent:search-messages": { args: [query: string]; reply: AgentSessionSearchHit[] };
  "agent:search-session-references": { args: [input: SessionReferenceSearchInput]; reply: SessionReferenceResult[] };
  "agent:move-session-to-workspace": { args: [input: MoveSessionToWorkspaceInput]; reply: AgentSessionMeta };
  "agent:fork-session": { args: [input: ForkSessionInput]; reply: AgentSessionMeta };
  "agent:rewind-session": { args: [input: RewindSessionInput]; reply: RewindSessionResult };

  // Workspaces
  "agent:list-workspaces": { args: []; reply: AgentWorkspace[] };
  "agent:create-workspace": { args: [input: CreateWorkspaceInput]; reply: AgentWorkspace };
  "agent:ensure-project-workspace": { args: [projectId: string]; reply: never };
  "agent:create-project": {
    args: [input: CreateWorkspaceInput, channelId?: string, modelId?: string];
    reply: { workspace: AgentWorkspace; session: AgentSessionMeta };
  };
  "agent:update-workspace": { args: [id: string, updates: { name: string }]; reply: AgentWorkspace };
  "agent:relink-workspace-project-root": { args: [id: string, projectRootPath: string]; reply: AgentWorkspace };
  "agent:restore-workspace-project-root": { args: [id: string]; reply: AgentWorkspace };
  "agent:delete-workspace": { args: [id: string]; reply: Nothing };
  "agent:reorder-workspaces": { args: [orderedIds: string[]]; reply: AgentWorkspace[] };

  // Runs
  "agent:generate-title": { args: [input: GenerateAgentTitleInput]; reply: string | null };
  "agent:send-message": { args: [input: AgentSendMessageInput]; reply: Nothing };
  /** A person is writing a message. */
  "agent:prepare-run": { args: []; reply: Nothing };
  "agent:stop": { args: [sessionId: string]; reply: Nothing };
  "agent:pause": { args: [sessionId: string]; reply: Nothing };
  "agent:resume": { args: [sessionId: string]; reply: Nothing };
  /** The session that the calling page shows, whose stream then comes at the faster pace. The bridge has no member. */
  "agent:set-visible-stream-session": { args: [sessionId: string | null]; reply: Nothing };

  // Managed browser
  "agent:open-browser": { args: [sessionId: string]; reply: BrowserState };
  "agent:list-browser-tabs": { args: [sessionId: string]; reply: BrowserState };
  "agent:create-browser-tab": { args: [input: CreateBrowserTabInput]; reply: BrowserState };
  "agent:select-browser-tab": { args: [input: BrowserTabInput]; reply: BrowserState };
  "agent:close-browser-tab": { args: [input: BrowserTabInput]; reply: BrowserState | null };
  "agent:get-browser-state": { args: [sessionId: string]; reply: BrowserState | null };
  "agent:set-browser-layout": { args: [layout: BrowserLayout]; reply: Nothing };
  "agent:minimize-browser": { args: [sessionId: string]; reply: Nothing };
  "agent:navigate-browser": { args: [input: NavigateBrowserInput]; reply: BrowserState };
  "agent:go-back-browser": { args: [sessionId: string]; reply: BrowserState };
  "agent:go-forward-browser": { args: [sessionId: string]; reply: BrowserState };
  "agent:reload-browser": { args: [sessionId: string]; reply: BrowserState };
  "agent:close-browser": { args: [sessionId: string]; reply: Nothing };

  // Capabilities, MCP servers and skills of a workspace
  "agent:get-capabilities": { args: [workspaceSlug: string, sessionId?: string]; reply: WorkspaceCapabilities };
  "agent:get-mcp-config": { args: [workspaceSlug: string]; reply: WorkspaceMcpConfig };
  "agent:save-mcp-config": {
    args: [workspaceSlug: string, config: WorkspaceMcpConfig, expected?: WorkspaceMcpConfig];
    reply: boolean;
  };
  /** A project's server starts in its folder. */
  "agent:test-mcp-server": {
    args: [name: string, entry: McpServerEntry, workspaceSlug?: string];
    reply: McpServerTestResult;
  };
  "agent:set-builtin-mcp-enabled": {
    args: [workspaceSlug: string, id: string, enabled: boolean];
    reply: WorkspaceCapabilities;
  };
  "agent:get-skills": { args: [workspaceSlug: string]; reply: SkillMeta[] };
  "agent:get-skills-dir": { args: [workspaceSlug: string]; reply: string };
  "agent:delete-skill": { args: [workspaceSlug: string, skillSlug: string]; reply: Nothing };
  "agent:toggle-skill": { args: [workspaceSlug: string, skillSlug: string, enabled: boolean]; reply: Nothing };
  "agent:get-other-workspace-skills": { args: [currentSlug: string]; reply: WorkspaceSkillGroup[] };
  "agent:get-default-skill-slugs": { args: []; reply: string[] };
  "agent:import-skill-from-workspace": {
    args: [targetSlug: string, sourceSlug: string, skillSlug: string];
    reply: SkillMeta;
  };
  "agent:batch-import-skills-from-workspaces": {
    args: [targetSlug: string, selections: SkillImportSelection[]];
    reply: BulkImportSummary;
  };
  "agent:update-skill-from-source": {
    args: [targetSlug: string, skillSlug: string, replacesEdits?: boolean];
    reply: SkillMeta | null;
  };
  "agent:read-skill-content": { args: [workspaceSlug: string, skillSlug: string]; reply: string };
  "agent:write-skill-content": {
    args: [workspaceSlug: string, skillSlug: string, content: string, expected?: string];
    reply: boolean;
  };
  "agent:list-skill-files": { args: [workspaceSlug: string, skillSlug: string]; reply: FileTreeNode[] };
  "agent:read-skill-file": {
    args: [workspaceSlug: string, skillSlug: string, relativePath: string];
    reply: FileReadResult;
  };
  "agent:write-skill-file": {
    args: [workspaceSlug: string, skillSlug: string, relativePath: string, content: string, expected?: string];
    reply: boolean;
  };
  "agent:create-skill-entry": {
    args: [workspaceSlug: string, skillSlug: string, relativePath: string, type: "directory" | "file"];
    reply: Nothing;
  };
  "agent:delete-skill-entry": {
    args: [workspaceSlug: string, skillSlug: string, relativePath: string];
    reply: Nothing;
  };
  "agent:rename-skill-entry": {
    args: [workspaceSlug: string, skillSlug: string, fromRelative: string, toRelative: string];
    reply: Nothing;
  };

  // Instruction and memory files of a workspace
  "agent:get-workspace-memory-summary": { args: [workspaceSlug: string]; reply: WorkspaceMemorySummary };
  "agent:read-workspace-claude-md": { args: [workspaceSlug: string]; reply: FileReadResult };
  "agent:write-workspace-claude-md": {
    args: [workspaceSlug: string, content: string, expected?: string];
    reply: boolean;
  };
  "agent:list-workspace-auto-memory-files": { args: [workspaceSlug: string]; reply: FileTreeNode[] };
  "agent:read-workspace-auto-memory-file": {
    args: [workspaceSlug: string, relativePath: string];
    reply: FileReadResult;
  };
  "agent:write-workspace-auto-memory-file": {
    args: [workspaceSlug: string, relativePath: string, content: string, expected?: string];
    reply: boolean;
  };

  // Files, folders and attachments
  "agent:save-files-to-session": { args: [input: SaveFilesToSessionInput]; reply: SavedFile[] };
  "agent:list-session-media": { args: [sessionId: string]; reply: SessionMediaEntry[] };
  "agent:save-files-to-workspace": { args: [input: SaveFilesToWorkspaceInput]; reply: SavedFile[] };
  "agent:get-workspace-files-path": { args: [workspaceSlug: string]; reply: string };
  "agent:open-folder-dialog": { args: []; reply: PickedDirectory | null };
  "agent:open-file-or-folder-dialog": { args: []; reply: FileOrFolderPickResult };
  "agent:attach-directory": { args: [input: { sessionId: string; directoryPath: string }]; reply: string[] };
  "agent:detach-directory": { args: [input: { sessionId: string; directoryPath: string }]; reply: string[] };
  "agent:attach-file": { args: [input: { sessionId: string; filePath: string }]; reply: string[] };
  "agent:detach-file": { args: [input: { sessionId: string; filePath: string }]; reply: string[] };
  "agent:attach-workspace-directory": {
    args: [input: { workspaceSlug: string; directoryPath: string }];
    reply: string[];
  };
  "agent:detach-workspace-directory": {
    args: [input: { workspaceSlug: string; directoryPath: string }];
    reply: string[];
  };
  "agent:attach-workspace-file": { args: [input: { workspaceSlug: string; filePath: string }]; reply: string[] };
  "agent:detach-workspace-file": { args: [input: { workspaceSlug: string; filePath: string }]; reply: string[] };
  "agent:get-workspace-directories": { args: [workspaceSlug: string]; reply: string[] };
  "agent:get-workspace-attached-files": { args: [workspaceSlug: string]; reply: string[] };
  "agent:get-worktree-repos": { args: [workspaceSlug: string]; reply: WorktreeRepo[] };
  "agent:add-worktree-repo": { args: [workspaceSlug: string, repo: WorktreeRepo]; reply: WorktreeRepo[] };
  "agent:remove-worktree-repo": { args: [workspaceSlug: string, repoPath: string]; reply: WorktreeRepo[] };
  "agent:get-session-path": { args: [workspaceId: string, sessionId: string]; reply: string | null };
  "agent:list-directory": { args: [dirPath: string, access?: FileAccess]; reply: DirectoryEntry[] };
  "agent:delete-file": { args: [filePath: string, access?: FileAccess]; reply: Nothing };
  "agent:open-file": { args: [filePath: string, access?: FileAccess]; reply: Nothing };
  "agent:show-in-folder": { args: [filePath: string, access?: FileAccess]; reply: Nothing };
  "agent:open-folder-in-terminal": { args: [folderPath: string]; reply: Nothing };
  "agent:rename-file": { args: [filePath: string, newName: string, access?: FileAccess]; reply: Nothing };
  "agent:move-file": { args: [filePath: string, targetDir: string, access?: FileAccess]; reply: Nothing };
  "agent:list-attached-directory": { args: [dirPath: string, access?: FileAccess]; reply: DirectoryEntry[] };
  "agent:show-attached-in-folder": { args: [filePath: string, access?: FileAccess]; reply: Nothing };
  "agent:rename-attached-file": { args: [filePath: string, newName: string, access?: FileAccess]; reply: Nothing };
  "agent:move-attached-file": { args: [filePath: string, targetDir: string, access?: FileAccess]; reply: Nothing };
  "agent:check-paths-type": { args: [paths: string[]]; reply: PathTypes };
  "agent:read-attached-file": { args: [filePath: string, sessionId?: string, workspaceSlug?: string]; reply: string };
  "agent:search-workspace-files": {
    args: [rootPath: string, query: string, limit?: number, additionalPaths?: string[], sessionPaths?: string[]];
    reply: FileSearchResult;
  };
  "agent:write-clipboard-preview": { args: [filename: string, content: string]; reply: string };

  // Approvals, modes and the queue
  "agent:permission:respond": { args: [response: PermissionResponse]; reply: Nothing };
  "agent:update-session-permission-mode": { args: [sessionId: string, mode: VelmoraPermissionMode]; reply: Nothing };
  "agent:update-session-agent-runtime": { args: [sessionId: string, runtime: AgentRuntime]; reply: AgentSessionMeta };
  "agent:update-session-codex-fast-mode": { args: [sessionId: string, enabled: boolean]; reply: AgentSessionMeta };
  "agent:get-pi-reasoning-capability": {
    args: [channelId?: string, modelId?: string];
    reply: ReasoningCapability | undefined;
  };
  "agent:update-session-reasoning-level": {
    args: [sessionId: string, thinkingLevel: ReasoningLevel];
    reply: AgentSessionMeta;
  };
  "agent:ask-user:respond": { args: [response: AskUserResponse]; reply: Nothing };
  "agent:exit-plan-mode:respond": { args: [response: ExitPlanResponse]; reply: Nothing };
  "agent:queue-message": { args: [input: AgentQueueMessageInput]; reply: string };
  "agent:submit-or-enqueue-message": { args: [input: AgentEnqueueMessageInput]; reply: AgentSubmitResult };
  "agent:enqueue-queued-message": { args: [input: AgentEnqueueMessageInput]; reply: Nothing };
  "agent:cancel-queued-message": { args: [input: { sessionId: string; messageId: string }]; reply: boolean };
  "agent:move-queued-message": { args: [input: MoveQueuedMessageInput]; reply: boolean };
  "agent:get-pending-requests": { args: []; reply: PendingAgentRequests };
}

export interface AgentEvents {
  /** To the page that follows the session, and to the page that answered a request of its run. */
  "agent:stream:event": [event: AgentStreamEvent];
  "agent:stream:complete": [completion: AgentStreamCompletePayload];
  "agent:stream:error": [failure: AgentStreamErrorPayload];
  "agent:title-updated": [update: AgentTitleUpdate];
  /** To the main window. */
  "agent:browser-state-changed": [state: BrowserState | BrowserClosedNotice];
  /** Skills, MCP servers, specialists or the market have changed. */
  "agent:capabilities-changed": [];
  /** To the main window: the absolute paths, where they are known. */
  "agent:workspace-files-changed": [paths?: string[]];
  /** A waiting message has started. */
  "agent:queued-message-status": [status: QueuedMessageStatus];
  /** Sent by the team edition only. */
  "agent:data-scope-changed": [];
}
