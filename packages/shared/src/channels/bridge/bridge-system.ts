// The requests of the page bridge about everything but agents.
import type { RequestMembers } from "./bridge-member.ts";

export const SYSTEM_MEMBERS = {
  // Tools found on the machine
  /** As found at the start; null before that. */
  getRuntimeStatus: ["runtime:get-status", 0],
  /** Looks for the tools again. */
  reinitRuntime: ["runtime:reinit", 0],

  // Git
  getGitRepoStatus: ["git:get-repo-status", 1],
  getUnstagedChanges: ["git:get-unstaged-changes", 5],
  /** The unified diff of the file's changes; empty when there are none. */
  getFileDiff: ["git:get-file-diff", 1],
  /** The text of a new file. */
  getUntrackedContent: ["git:get-untracked-content", 1],
  /** Throws the file's changes away. */
  revertFile: ["git:revert-file", 1],
  /** The whole file before and after. */
  getDiffContents: ["git:get-diff-contents", 1],
  listWorktrees: ["git:list-worktrees", 2],
  /** Against "origin/main" unless another base is named. */
  getWorktreeChanges: ["git:get-worktree-changes", 3],

  // Opening files and addresses
  /** In the system's browser. Only http and https addresses. */
  openExternal: ["shell:open-external", 1],
  /** In the default application, or on macOS in the named editor. */
  systemOpenFile: ["shell:system-open-file", 3],
  /** Known editors, on macOS only. */
  scanEditors: ["shell:scan-editors", 0],
  getDefaultAppForFile: ["shell:get-default-app-for-file", 2],
  /** False when the path leads to nothing. */
  showItemInFolder: ["shell:show-item-in-folder", 2],

  // Clipboard
  writeClipboardText: ["clipboard:write-text", 1],

  // The calling page's own window
  windowMinimize: ["window:minimize", 0],
  /** Restores a window that is maximised. */
  windowMaximize: ["window:maximize", 0],
  windowClose: ["window:close", 0],
  windowIsMaximized: ["window:is-maximized", 0],
  /** Brings the window to the front, wherever it was, with this work. */
  windowOpenWork: ["window:open-work", 1],

  // Preview windows
  /** Gives the preview's id. A window that shows the same comes to the front. */
  openDetachedPreview: ["preview:open-detached", 1],
  getDetachedPreviewData: ["preview:get-detached-data", 1],

  // Screenshots
  screenshotCapture: ["screenshot:capture", 1],

  // Files for previews
  /** Null when the file isn't found or can't be shown as text. */
  resolveAndReadFile: ["file:resolve-and-read", 3],
  findFile: ["file:find", 2],
  /** Those of the paths that no longer exist. */
  filterMissingFilePaths: ["file:missing-batch", 2],
  locateFilePaths: ["file:locate-batch", 2],
  getTranscriptFolders: ["file:transcript-folders", 0],
  /** Replaces an existing file, and gives its new stamp. False when the path is refused. */
  writeTextFile: ["file:write-text", 5],
  /** An address under which the page can load the file; null when it isn't found. */
  resolveFilePath: ["file:resolve-path", 2],
  preparePdfPreview: ["file:prepare-pdf-preview", 2],
  /** The bytes in base64; null when the file isn't found or is bigger than `maxSize`. */
  readBinaryBase64: ["file:read-binary-base64", 3],
  docxToHtml: ["file:docx-to-html", 2],
  officeToHtml: ["file:office-to-html", 2],

  // Model channels
  listChannels: ["channel:list", 0],
  /** Always refused: only the models of the personal cloud can be used. */
  createChannel: ["channel:create", 1],
  /** Only the name and whether it is enabled may change. */
  updateChannel: ["channel:update", 2],
  deleteChannel: ["channel:delete", 1],
  /** Always refused. */
  decryptApiKey: ["channel:decrypt-key", 1],
  /** Costs nothing. A failure is an answer, not a rejection. */
  testChannel: ["channel:test", 1],
  /** Always refused. */
  testChannelDirect: ["channel:test-direct", 1],
  /** Always refused. */
  fetchModels: ["channel:fetch-models", 1],
  /** Only says where the user finds the balance. */
  getChannelPlanQuota: ["channel:get-plan-quota", 1],
  /** Always refused. */
  codexOAuthLogin: ["channel:codex-oauth-login", 1],
  codexOAuthCancel: ["channel:codex-oauth-cancel", 0],
  /** Always refused. */
  xaiOAuthLogin: ["channel:xai-oauth-login", 0],
  xaiOAuthCancel: ["channel:xai-oauth-cancel", 0],

  // Plain chat
  listConversations: ["chat:list-conversations", 0],
  createConversation: ["chat:create-conversation", 4],
  /** All of them, oldest first. */
  getConversationMessages: ["chat:get-messages", 1],
  getRecentMessages: ["chat:get-recent-messages", 2],
  updateConversationTitle: ["chat:update-title", 2],
  updateConversationModel: ["chat:update-conversation-model", 3],
  deleteConversation: ["chat:delete-conversation", 1],
  /** Pinning also takes the conversation out of the archive. */
  togglePinConversation: ["chat:toggle-pin", 1],
  /** Archiving also unpins. */
  toggleArchiveConversation: ["chat:toggle-archive", 1],
  /** At most 30 hits, one for each conversation. */
  searchConversationMessages: ["chat:search-messages", 1],
  getTutorialContent: ["chat:get-tutorial-content", 0],
  /** Null when there is no tutorial. */
  createWelcomeConversation: ["chat:create-welcome-conversation", 0],
  /** Settles when the answer has ended: follow it through the stream events. */
  sendMessage: ["chat:send-message", 1],
  stopGeneration: ["chat:stop-generation", 1],
  /** Gives the messages that remain. */
  deleteMessage: ["chat:delete-message", 2],
  /** Drops this message and all after it. Their attachments go too, unless those of the first are to be kept. */
  truncateMessagesFrom: ["chat:truncate-messages-from", 3],
  /** The model gets only what follows the last divider. */
  updateContextDividers: ["chat:update-context-dividers", 2],
  /** Null when the model gave none. */
  generateTitle: ["chat:generate-title", 1],
  saveAttachment: ["chat:save-attachment", 1],
  /** The bytes in base64. */
  readAttachment: ["chat:read-attachment", 1],
  /** False when the user cancelled. */
  saveImageAs: ["chat:save-image-as", 3],
  /** Saves a file that ships with the program. False when the user cancelled. */
  saveResourceFileAs: ["chat:save-resource-file-as", 2],
  deleteAttachment: ["chat:delete-attachment", 1],
  openFileDialog: ["chat:open-file-dialog", 0],
  /** The text of a document. */
  extractAttachmentText: ["chat:extract-attachment-text", 1],

  // User profile
  getUserProfile: ["user-profile:get", 0],
  updateUserProfile: ["user-profile:update", 1],

  // Settings
  getSettings: ["settings:get", 0],
  /** A member without a value is removed. Gives the settings after the change. */
  updateSettings: ["settings:update", 1],
  /** True when the system uses dark colours. */
  getSystemTheme: ["settings:get-system-theme", 0],

  // Computer use
  getComputerUseStatus: ["computer-use:get-status", 0],
  requestComputerUsePermissions: ["computer-use:request-permissions", 0],

  // Scratch pad
  loadScratchPad: ["scratch-pad:load", 0],
  /** False when it could not be written. */
  saveScratchPad: ["scratch-pad:save", 2],
  /** Without a file name, `dirPath` names the file itself. Gives the path written. */
  exportScratchPad: ["scratch-pad:export", 3],
  /** Null when the user cancelled. */
  chooseExportPath: ["scratch-pad:choose-export-path", 1],
  copyImageToClipboard: ["scratch-pad:copy-image", 1],

  // Icon of the program
  setAppIcon: ["app-icon:set", 1],
  setDockBadgeCount: ["dock-badge:set-count", 1],

  // Environment check
  /** Whether Node.js and Git are there and new enough. */
  checkEnvironment: ["environment:check", 0],

  // Proxy
  getProxySettings: ["proxy:get-settings", 0],
  updateProxySettings: ["proxy:update-settings", 1],
  detectSystemProxy: ["proxy:detect-system", 0],

  // System prompts
  getSystemPromptConfig: ["system-prompt:get-config", 0],
  createSystemPrompt: ["system-prompt:create", 1],
  updateSystemPrompt: ["system-prompt:update", 2],
  deleteSystemPrompt: ["system-prompt:delete", 1],
  /** Whether chat adds the current date, time and user name to the prompt. */
  updateAppendSetting: ["system-prompt:update-append-setting", 1],
  /** Null selects the built-in prompt. */
  setDefaultPrompt: ["system-prompt:set-default", 1],

  // Chat tools
  getChatTools: ["chat-tool:get-all-tools", 0],
  /** Empty when none are stored. */
  getChatToolCredentials: ["chat-tool:get-credentials", 1],
  updateChatToolState: ["chat-tool:update-state", 2],
  updateChatToolCredentials: ["chat-tool:update-credentials", 2],
  /** Replaces a tool with the same id. The tool starts switched off. */
  createCustomChatTool: ["chat-tool:create-custom", 1],
  deleteCustomChatTool: ["chat-tool:delete-custom", 1],
  testChatTool: ["chat-tool:test", 1],

  // Workflows
  /** Null when the user cancelled. */
  selectWorkflowPath: ["workflow:select-path", 1],
  /** Checks a definition and makes a draft of it; with a draft's id, changes that draft. */
  prepareWorkflow: ["workflow:prepare", 3],
  listWorkflowDrafts: ["workflow:drafts", 1],
  /** Makes a draft from a saved workflow. */
  prepareSavedWorkflow: ["workflow:prepare-saved", 2],
  /** Gives the run's id, which is the draft's. */
  runWorkflowDraft: ["workflow:run-draft", 2],
  saveWorkflowDraft: ["workflow:save-draft", 2],
  dismissWorkflowDraft: ["workflow:dismiss-draft", 1],
  listSavedWorkflows: ["workflow:saved", 0],
  deleteSavedWorkflow: ["workflow:delete-saved", 1],
  /** Gives the run's id. */
  startWorkflow: ["workflow:start", 1],
  listWorkflowRuns: ["workflow:list", 1],
  controlWorkflow: ["workflow:control", 2],

  // Feishu
  getFeishuConfig: ["feishu:get-config", 0],
  /** Whether the first bot has a secret. The secret itself never leaves the core. */
  getDecryptedFeishuSecret: ["feishu:get-decrypted-secret", 0],
  saveFeishuConfig: ["feishu:save-config", 1],
  testFeishuConnection: ["feishu:test-connection", 2],
  startFeishuBridge: ["feishu:start-bridge", 0],
  stopFeishuBridge: ["feishu:stop-bridge", 0],
  getFeishuStatus: ["feishu:get-status", 0],
  listFeishuBindings: ["feishu:list-bindings", 0],
  /** Null when no running bot serves the chat. */
  updateFeishuBinding: ["feishu:update-binding", 1],
  removeFeishuBinding: ["feishu:remove-binding", 1],
  /** Whether the user sits at the desktop. */
  reportFeishuPresence: ["feishu:report-presence", 1],
  getFeishuMultiConfig: ["feishu:get-multi-config", 0],
  saveFeishuBotConfig: ["feishu:save-bot-config", 1],
  /** Whether the bot has a secret. */
  getDecryptedFeishuBotSecret: ["feishu:get-bot-decrypted-secret", 1],
  removeFeishuBot: ["feishu:remove-bot", 1],
  startFeishuBot: ["feishu:start-bot", 1],
  stopFeishuBot: ["feishu:stop-bot", 1],
  getFeishuMultiStatus: ["feishu:get-multi-status", 0],
  /** Settles when the user has scanned the code. Saves nothing. */
  registerFeishuApp: ["feishu:register-app-start", 0],
  cancelFeishuRegistration: ["feishu:register-app-cancel", 0],

  // DingTalk
  getDingTalkConfig: ["dingtalk:get-config", 0],
  /** Whether the first bot has a secret. The secret itself never leaves the core. */
  getDecryptedDingTalkSecret: ["dingtalk:get-decrypted-secret", 0],
  saveDingTalkConfig: ["dingtalk:save-config", 1],
  testDingTalkConnection: ["dingtalk:test-connection", 2],
  startDingTalkBridge: ["dingtalk:start-bridge", 0],
  stopDingTalkBridge: ["dingtalk:stop-bridge", 0],
  getDingTalkStatus: ["dingtalk:get-status", 0],
  getDingTalkMultiConfig: ["dingtalk:get-multi-config", 0],
  saveDingTalkBotConfig: ["dingtalk:save-bot-config", 1],
  /** Whether the bot has a secret. */
  getDecryptedDingTalkBotSecret: ["dingtalk:get-bot-decrypted-secret", 1],
  removeDingTalkBot: ["dingtalk:remove-bot", 1],
  startDingTalkBot: ["dingtalk:start-bot", 1],
  stopDingTalkBot: ["dingtalk:stop-bot", 1],
  getDingTalkMultiStatus: ["dingtalk:get-multi-status", 0],

  // WeChat
  getWeChatConfig: ["wechat:get-config", 0],
  /** Settles when the user has scanned the code. */
  startWeChatLogin: ["wechat:start-login", 0],
  logoutWeChat: ["wechat:logout", 0],
  startWeChatBridge: ["wechat:start-bridge", 0],
  stopWeChatBridge: ["wechat:stop-bridge", 0],
  getWeChatStatus: ["wechat:get-status", 0],

  // Phone
  /** Like its sisters, rejects when nobody was signed in as the program started. */
  remoteControlGetStatus: ["remote-control:get-status", 0],
  remoteControlStart: ["remote-control:start", 0],
  remoteControlStop: ["remote-control:stop", 0],
  remoteControlResetPairing: ["remote-control:reset-pairing", 0],

  // Scheduled tasks
  listAutomations: ["automation:list", 0],
  createAutomation: ["automation:create", 1],
  /** Undefined for an unknown id. */
  updateAutomation: ["automation:update", 1],
  /** False for an unknown id. */
  deleteAutomation: ["automation:delete", 1],
  /** Undefined for an unknown id. */
  toggleAutomation: ["automation:toggle", 2],
  /** Settles when the run has ended. */
  runAutomationNow: ["automation:run-now", 1],

  // Quick task and system-wide shortcuts
  /** Hides the quick-task window and opens the task in the main window. */
  submitQuickTask: ["quick-task:submit", 1],
  hideQuickTask: ["quick-task:hide", 0],
  refocusQuickTask: ["quick-task:refocus", 0],
  /** After a change of the shortcuts in the settings. */
  reregisterGlobalShortcuts: ["quick-task:reregister-global-shortcuts", 0],
  getGlobalShortcutRegistrationStatus: ["quick-task:get-global-shortcut-registration-status", 0],

  // Dictation
  getVoiceDictationSettings: ["voice-dictation:get-settings", 0],
  updateVoiceDictationSettings: ["voice-dictation:update-settings", 1],
  /** Always says that only a recording can tell. */
  testVoiceDictationConnection: ["voice-dictation:test-connection", 1],
  /** Starts dictation, or asks the recording page to stop. */
  toggleVoiceDictation: ["voice-dictation:toggle", 0],
  startVoiceDictation: ["voice-dictation:start", 1],
  sendVoiceDictationAudio: ["voice-dictation:send-audio", 1],
  /** Settles when the text is there; it comes with `onVoiceDictationTranscript`. */
  stopVoiceDictation: ["voice-dictation:stop", 1],
  cancelVoiceDictation: ["voice-dictation:cancel", 1],
  /** Puts the text where the user wants it. */
  commitVoiceDictation: ["voice-dictation:commit", 1],
  hideVoiceDictation: ["voice-dictation:hide", 1],
  /** Changes nothing. */
  resizeVoiceDictation: ["voice-dictation:resize", 1],
  checkMicrophonePermission: ["voice-dictation:check-mic-permission", 0],
  requestMicrophonePermission: ["voice-dictation:request-mic-permission", 0],

  // Backup and share files
  /** The file that was opened with the program, once; then null. */
  migrationConsumePendingFile: ["migration:consumePendingFile", 0],
  migrationGetExportPreview: ["migration:getExportPreview", 1],
  migrationGetShareExportPreview: ["migration:getShareExportPreview", 0],
  /** One project. */
  migrationExport: ["migration:export", 1],
  /** Any selection of projects. */
  migrationExportV2: ["migration:exportV2", 1],
  /** Unpacks the file and shows what an import would bring. */
  migrationParseImportFile: ["migration:parseImportFile", 1],
  migrationConfirmImport: ["migration:confirmImport", 1],
  /** Null when the user cancelled. */
  migrationOpenFileDialog: ["migration:openFileDialog", 0],
  /** Null when the user cancelled. */
  migrationSaveFileDialog: ["migration:saveFileDialog", 1],
  migrationCancelImport: ["migration:cancelImport", 1],

  // Storage
  getStorageStats: ["storage:get-stats", 0],
  cleanupStorage: ["storage:cleanup", 1],
  /** Removes previews, downloads and other temporary files. */
  cleanupTempStorage: ["storage:cleanup-temp", 0],

  // Installers
  /** Like its sisters, rejects: nothing answers it in this edition. */
  fetchInstallerManifest: ["installer:manifest", 0],
  downloadInstaller: ["installer:download", 1],
  cancelInstallerDownload: ["installer:cancel", 1],
  launchInstaller: ["installer:launch", 1],

  // Releases
  /** Like its sisters, rejects: nothing answers it in this edition. */
  getLatestRelease: ["github-release:get-latest", 0],
  listReleases: ["github-release:list", 1],
  getReleaseByTag: ["github-release:get-by-tag", 1],
} as const satisfies RequestMembers;
