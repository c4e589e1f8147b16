// The requests of the page bridge about agent sessions, and all that they use.
import type { RequestMembers } from "./bridge-member.ts";

export const AGENT_MEMBERS = {
  // Sessions
  /** Newest change first, without abandoned drafts. */
  listAgentSessions: ["agent:list-sessions", 0],
  /** All that are not archived, in the same order. */
  listActiveAgentSessions: ["agent:list-active-sessions", 0],
  /** The runs in progress. */
  listActiveAgentSessionSnapshots: ["agent:active-sessions-snapshot", 0],
  /** Newest change first. */
  listArchivedAgentSessions: ["agent:list-archived-sessions", 0],
  countArchivedAgentSessions: ["agent:count-archived-sessions", 0],
  /** Whatever is left out takes its default. */
  createAgentSession: ["agent:create-session", 4],
  /** The stored transcript; empty when there is none. From one message on, or whole when that isn't there. */
  getAgentSessionSDKMessages: ["agent:get-sdk-messages", 2],
  updateAgentSessionTitle: ["agent:update-title", 2],
  updateAgentSessionModel: ["agent:update-session-model", 3],
  /** A change makes the session forget its bindings to the agent loop. */
  updateSessionAgentRuntime: ["agent:update-session-agent-runtime", 2],
  /** Refused while the session runs. */
  updateSessionCodexFastMode: ["agent:update-session-codex-fast-mode", 2],
  /** The reasoning levels that the model offers; undefined when they are unknown. */
  getPiReasoningCapability: ["agent:get-pi-reasoning-capability", 2],
  /** Holds from the next run on. */
  updateSessionReasoningLevel: ["agent:update-session-reasoning-level", 2],
  /** Also switches a run in progress. */
  updateSessionPermissionMode: ["agent:update-session-permission-mode", 2],
  /** The linked worktree in which the session works; null for none. */
  setAgentSessionActiveWorktree: ["agent:set-active-worktree", 1],
  /** Stops the session first. Its transcript and own folder go with it. */
  deleteAgentSession: ["agent:delete-session", 1],
  /** Carries a chat conversation into an agent session. */
  migrateChatToAgent: ["agent:migrate-chat-to-agent", 2],
  /** Pinning also takes the session out of the archive. */
  togglePinAgentSession: ["agent:toggle-pin", 1],
  toggleStarAgentSession: ["agent:toggle-star", 1],
  /** Clears the marks "working" and "finished, not yet seen". */
  clearAgentCompletionState: ["agent:confirm-working-done", 1],
  /** Archiving also unpins. */
  toggleArchiveAgentSession: ["agent:toggle-archive", 1],
  /** At most 30 hits, one for each session. */
  searchAgentSessionMessages: ["agent:search-messages", 1],
  /** Sessions that a message may refer to. */
  searchAgentSessionReferences: ["agent:search-session-references", 1],
  /** Delegated sessions go along. Refused while the session runs or has messages waiting. */
  moveAgentSessionToWorkspace: ["agent:move-session-to-workspace", 1],
  /** A new session that goes on from an earlier answer. */
  forkAgentSession: ["agent:fork-session", 1],
  /** Goes back to an earlier answer and drops what followed. */
  rewindSession: ["agent:rewind-session", 1],
  /** Null when the model gave none. */
  generateAgentTitle: ["agent:generate-title", 1],

  // Runs, queued messages and answers
  /** Settles when the run has ended: follow it through the stream events. Refused while the session runs. */
  sendAgentMessage: ["agent:send-message", 1],
  prepareAgentRun: ["agent:prepare-run", 0],
  stopAgent: ["agent:stop", 1],
  /** The run can be resumed, also after a restart. */
  pauseAgent: ["agent:pause", 1],
  /** Settles when the resumed run has ended. */
  resumeAgent: ["agent:resume", 1],
  /** Puts a message into the turn that is running, and gives its uuid. */
  queueAgentMessage: ["agent:queue-message", 1],
  /** Puts the message into the running turn if asked to, else makes it the next run. */
  submitOrEnqueueAgentMessage: ["agent:submit-or-enqueue-message", 1],
  /** First the one that runs next. */
  getQueuedAgentMessages: ["agent:get-queued-messages", 1],
  /** The message runs as soon as the session is free. */
  enqueueAgentQueuedMessage: ["agent:enqueue-queued-message", 1],
  /** False when the message no longer waits. */
  cancelAgentQueuedMessage: ["agent:cancel-queued-message", 1],
  /** False when the message no longer waits. */
  moveAgentQueuedMessage: ["agent:move-queued-message", 1],
  /** An answer to a request that is no longer open changes nothing. */
  respondPermission: ["agent:permission:respond", 1],
  respondAskUser: ["agent:ask-user:respond", 1],
  respondExitPlanMode: ["agent:exit-plan-mode:respond", 1],
  /** Everything that waits for the user, of all sessions. */
  getPendingRequests: ["agent:get-pending-requests", 0],

  // In-app browser
  /** Makes the session's browser if there is none. Like all browser members, for the main window only. */
  openAgentBrowser: ["agent:open-browser", 1],
  listAgentBrowserTabs: ["agent:list-browser-tabs", 1],
  createAgentBrowserTab: ["agent:create-browser-tab", 1],
  selectAgentBrowserTab: ["agent:select-browser-tab", 1],
  /** Null when that was the last tab. */
  closeAgentBrowserTab: ["agent:close-browser-tab", 1],
  /** Null when the session has no browser. */
  getAgentBrowserState: ["agent:get-browser-state", 1],
  /** Tells where the browser's picture goes. */
  setAgentBrowserLayout: ["agent:set-browser-layout", 1],
  /** Hides the browser; its pages stay. */
  minimizeAgentBrowser: ["agent:minimize-browser", 1],
  /** Takes an address or words to search for. */
  navigateAgentBrowser: ["agent:navigate-browser", 1],
  goBackAgentBrowser: ["agent:go-back-browser", 1],
  goForwardAgentBrowser: ["agent:go-forward-browser", 1],
  reloadAgentBrowser: ["agent:reload-browser", 1],
  closeAgentBrowser: ["agent:close-browser", 1],

  // Workspaces and projects
  /** In the order that the user gave them. */
  listAgentWorkspaces: ["agent:list-workspaces", 0],
  createAgentWorkspace: ["agent:create-workspace", 1],
  /** Team edition only: always refused. */
  ensureProjectAgentWorkspace: ["agent:ensure-project-workspace", 1],
  /** Makes a project with its first session, or neither. */
  createAgentProject: ["agent:create-project", 3],
  updateAgentWorkspace: ["agent:update-workspace", 2],
  /** Points the project at another folder of the user. */
  relinkAgentWorkspaceProjectRoot: ["agent:relink-workspace-project-root", 2],
  /** Makes the project's folder again after it has vanished. */
  restoreAgentWorkspaceProjectRoot: ["agent:restore-workspace-project-root", 1],
  /** Its sessions and scheduled tasks go with it; the user's own project folder stays. */
  deleteAgentWorkspace: ["agent:delete-workspace", 1],
  /** The named ones come first, the others keep their order. */
  reorderAgentWorkspaces: ["agent:reorder-workspaces", 1],
  /** With a session that a specialist runs, what that specialist can use. */
  getWorkspaceCapabilities: ["agent:get-capabilities", 2],

  // MCP servers and skills
  getWorkspaceMcpConfig: ["agent:get-mcp-config", 1],
  /** Writes nothing, and says so, when something else than `expected` is stored by now. */
  saveWorkspaceMcpConfig: ["agent:save-mcp-config", 3],
  /** Connects once; a failure is an answer, not a rejection. */
  testMcpServer: ["agent:test-mcp-server", 3],
  /** Switches a built-in MCP server for this project. */
  setBuiltinMcpEnabled: ["agent:set-builtin-mcp-enabled", 3],
  /** The enabled ones first. */
  getWorkspaceSkills: ["agent:get-skills", 1],
  getWorkspaceSkillsDir: ["agent:get-skills-dir", 1],
  deleteWorkspaceSkill: ["agent:delete-skill", 2],
  toggleWorkspaceSkill: ["agent:toggle-skill", 3],
  /** What other projects offer for import. */
  getOtherWorkspaceSkills: ["agent:get-other-workspace-skills", 1],
  /** The skills that ship with the program. */
  getDefaultSkillSlugs: ["agent:get-default-skill-slugs", 0],
  importSkillFromWorkspace: ["agent:import-skill-from-workspace", 3],
  /** Skills that exist already are skipped. */
  batchImportSkillsFromWorkspaces: ["agent:batch-import-skills-from-workspaces", 2],
  /** Copies an imported skill again from where it came. Nothing when the project has edits of its own, and may lose them. */
  updateSkillFromSource: ["agent:update-skill-from-source", 3],
  /** The text of the skill's "SKILL.md". */
  readSkillContent: ["agent:read-skill-content", 2],
  /** This and the writes below do nothing, and say so, when the file no longer holds the `expected` text. */
  writeSkillContent: ["agent:write-skill-content", 4],
  /** All but "SKILL.md" and hidden files. */
  listSkillFiles: ["agent:list-skill-files", 2],
  readSkillFile: ["agent:read-skill-file", 3],
  writeSkillFile: ["agent:write-skill-file", 5],
  createSkillEntry: ["agent:create-skill-entry", 4],
  deleteSkillEntry: ["agent:delete-skill-entry", 3],
  renameSkillEntry: ["agent:rename-skill-entry", 4],

  // Instruction and memory files
  getWorkspaceMemorySummary: ["agent:get-workspace-memory-summary", 1],
  /** The project's standing instructions for agents, "AGENTS.md". */
  readWorkspaceClaudeMd: ["agent:read-workspace-claude-md", 1],
  writeWorkspaceClaudeMd: ["agent:write-workspace-claude-md", 3],
  /** The notes that agents keep between sessions. */
  listWorkspaceAutoMemoryFiles: ["agent:list-workspace-auto-memory-files", 1],
  readWorkspaceAutoMemoryFile: ["agent:read-workspace-auto-memory-file", 2],
  writeWorkspaceAutoMemoryFile: ["agent:write-workspace-auto-memory-file", 4],

  // Files, folders and attachments
  /** Pictures and videos of the session. */
  listSessionMedia: ["agent:list-session-media", 1],
  /** Into the session's own folder. Files over 100 MiB are left out of the answer. */
  saveFilesToAgentSession: ["agent:save-files-to-session", 1],
  /** Into the project's files. */
  saveFilesToWorkspaceFiles: ["agent:save-files-to-workspace", 1],
  /** The folder with the project's files. */
  getWorkspaceFilesPath: ["agent:get-workspace-files-path", 1],
  /** Null when the user chose nothing. */
  openFolderDialog: ["agent:open-folder-dialog", 0],
  /** Gives files with their content; those that are too big only by path. */
  openFileOrFolderDialog: ["agent:open-file-or-folder-dialog", 0],
  /** Lets the session use a folder. Gives all folders attached to it. */
  attachDirectory: ["agent:attach-directory", 1],
  detachDirectory: ["agent:detach-directory", 1],
  /** Lets the session use a file. Gives all files attached to it. */
  attachFile: ["agent:attach-file", 1],
  detachFile: ["agent:detach-file", 1],
  /** Lets all sessions of the project use a folder. Gives all folders attached to it. */
  attachWorkspaceDirectory: ["agent:attach-workspace-directory", 1],
  detachWorkspaceDirectory: ["agent:detach-workspace-directory", 1],
  /** Lets all sessions of the project use a file. Gives all files attached to it. */
  attachWorkspaceFile: ["agent:attach-workspace-file", 1],
  detachWorkspaceFile: ["agent:detach-workspace-file", 1],
  /** The folders attached to the project. */
  getWorkspaceDirectories: ["agent:get-workspace-directories", 1],
  getWorkspaceAttachedFiles: ["agent:get-workspace-attached-files", 1],
  /** Repositories in attached folders first, then the added ones. */
  getWorktreeRepos: ["agent:get-worktree-repos", 1],
  addWorktreeRepo: ["agent:add-worktree-repo", 2],
  removeWorktreeRepo: ["agent:remove-worktree-repo", 2],
  /** The folder in which the session works; null for an unknown project. */
  getAgentSessionPath: ["agent:get-session-path", 2],
  /** Folders first; empty for a missing folder. */
  listDirectory: ["agent:list-directory", 2],
  /** A folder goes with everything in it. */
  deleteFile: ["agent:delete-file", 2],
  /** In the system's default application. */
  openFile: ["agent:open-file", 2],
  /** Writes a text into a temporary file and gives its path. */
  writeClipboardPreview: ["agent:write-clipboard-preview", 2],
  showInFolder: ["agent:show-in-folder", 2],
  /** On macOS only. */
  openFolderInTerminal: ["agent:open-folder-in-terminal", 1],
  renameFile: ["agent:rename-file", 3],
  moveFile: ["agent:move-file", 3],
  listAttachedDirectory: ["agent:list-attached-directory", 2],
  /** The bytes in base64, up to 20 MiB. */
  readAttachedFile: ["agent:read-attached-file", 3],
  showAttachedInFolder: ["agent:show-attached-in-folder", 2],
  renameAttachedFile: ["agent:rename-attached-file", 3],
  moveAttachedFile: ["agent:move-attached-file", 3],
  /** Paths that lead to nothing are left out. */
  checkPathsType: ["agent:check-paths-type", 1],
  /** 20 entries unless `limit` says otherwise. An empty query lists what there is. */
  searchWorkspaceFiles: ["agent:search-workspace-files", 5],
} as const satisfies RequestMembers;
