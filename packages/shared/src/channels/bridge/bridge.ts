// The one object through which pages reach the core. Its members stand in tables, by which the bridge is built; the type
// `PageBridge` follows from the same tables and from the declarations of the channels.
import type { KestrunBridge, PageFile, VelmoraMvpBridge, WorkspaceSyncBridge } from "../../team/bridge.ts";
import type { CreateLibrarySkillInput, UpdateLibrarySkillInput } from "../../types/skill-library.ts";
import type { CreateAgentPersonaInput, UpdateAgentPersonaInput } from "../../types/specialist.ts";
import type { Events, Requests, SyncSends } from "../index.ts";
import { AGENT_MEMBERS } from "./bridge-agent.ts";
import type { RequestMembers, SubscriptionMembers, SyncMembers } from "./bridge-member.ts";
import { SYSTEM_MEMBERS } from "./bridge-system.ts";

export const REQUEST_MEMBERS = { ...AGENT_MEMBERS, ...SYSTEM_MEMBERS };

/** Sent in place of an argument that is left out. */
export const DEFAULT_ARGUMENTS: Partial<Record<keyof typeof REQUEST_MEMBERS, { index: number; value: unknown }>> = {
  searchWorkspaceFiles: { index: 2, value: 20 },
  truncateMessagesFrom: { index: 2, value: false },
};

export const SYNC_MEMBERS = {
  /** For a page that is closing: stands still until the settings are written, and says whether they were. */
  updateSettingsSync: ["settings:update-sync", 1],
  /** For a page that is closing: stands still until the text is written, and says whether it was. */
  saveScratchPadSync: ["scratch-pad:save-sync", 1],
  /** The same for a file that is being edited. */
  writeTextFileSync: ["file:write-text-sync", 1],
} as const satisfies SyncMembers;

export const SUBSCRIPTION_MEMBERS = {
  // Agent sessions
  /** Whatever happens in a run, as it happens. */
  onAgentStreamEvent: ["agent:stream:event", 1],
  onAgentStreamComplete: ["agent:stream:complete", 1],
  /** A run failed; its completion follows. */
  onAgentStreamError: ["agent:stream:error", 1],
  onAgentTitleUpdated: ["agent:title-updated", 1],
  /** A waiting message has started. */
  onAgentQueuedMessageStatus: ["agent:queued-message-status", 1],
  onAgentBrowserStateChanged: ["agent:browser-state-changed", 1],
  /** Skills, MCP servers, specialists or the market have changed. */
  onCapabilitiesChanged: ["agent:capabilities-changed", 0],
  /** Never called in this edition. */
  onAgentDataScopeChanged: ["agent:data-scope-changed", 0],
  /** Gives the changed paths, where they are known. */
  onWorkspaceFilesChanged: ["agent:workspace-files-changed", 1],

  // Plain chat, all for the page that sent the message
  onStreamChunk: ["chat:stream:chunk", 1],
  onStreamReasoning: ["chat:stream:reasoning", 1],
  onStreamComplete: ["chat:stream:complete", 1],
  onStreamError: ["chat:stream:error", 1],
  onStreamToolActivity: ["chat:stream:tool-activity", 1],
  onCustomToolChanged: ["chat-tool:custom-tool-changed", 0],

  // Settings and model channels
  /** Gives true for dark colours. */
  onSystemThemeChanged: ["settings:system-theme-changed", 1],
  /** Another window changed them. */
  onThemeSettingsChanged: ["settings:theme-settings-changed", 1],
  /** Never called in this edition. */
  onCodexOAuthDeviceCode: ["channel:codex-oauth-device-code", 1],
  /** Never called in this edition. */
  onXaiOAuthDeviceCode: ["channel:xai-oauth-device-code", 1],
  /** Never called in this edition. */
  onInstallerProgress: ["installer:progress", 1],

  // Workflows and scheduled tasks
  onWorkflowLibraryChanged: ["workflow:library-changed", 0],
  /** Gives the id of the session whose drafts or runs have changed. */
  onWorkflowChanged: ["workflow:changed", 1],
  onAutomationChanged: ["automation:changed", 0],

  // Bots and the phone
  onFeishuStatusChanged: ["feishu:status-changed", 1],
  onFeishuRegisterQrcode: ["feishu:register-app-qrcode", 1],
  onFeishuRegisterStatus: ["feishu:register-app-status", 1],
  onWeChatStatusChanged: ["wechat:status-changed", 1],
  onDingTalkStatusChanged: ["dingtalk:status-changed", 1],
  onRemoteControlStatusChanged: ["remote-control:status-changed", 1],

  // Menu, tray, quick task, and files opened with the program
  onMenuCloseTab: ["menu:close-tab", 0],
  onTrayOpenAgentSession: ["tray:open-agent-session", 1],
  onTrayCreateSession: ["tray:create-session", 1],
  onMigrationOpenImportFile: ["migration:open-import-file", 0],
  /** The quick-task window is being shown. */
  onQuickTaskFocus: ["quick-task:focus", 0],
  /** A quick task is to become a session. */
  onQuickTaskOpenSession: ["quick-task:open-session", 1],

  // Dictation
  onVoiceDictationShown: ["voice-dictation:shown", 0],
  /** End the recording. */
  onVoiceDictationToggleStop: ["voice-dictation:toggle-stop", 0],
  onVoiceDictationTranscript: ["voice-dictation:transcript", 1],
  onVoiceDictationIndicatorState: ["voice-dictation:indicator-state", 1],
  onVoiceDictationState: ["voice-dictation:state", 1],
  /** Put the text into the composer. */
  onVoiceDictationInsertText: ["voice-dictation:insert-text", 1],
} as const satisfies SubscriptionMembers;

/** Groups of members that the bridge offers as objects of their own. */
export const GROUP_MEMBERS = {
  companion: {
    requests: {
      catalog: ["companion:catalog", 0],
      /** The next step on the way to the user's goal. */
      agentTurn: ["companion:agent-turn", 1],
    },
    subscriptions: {
      /** Someone signed in or out. */
      onChanged: ["companion:changed", 0],
    },
  },
  updater: {
    requests: {
      checkForUpdates: ["updater:check", 0],
      getStatus: ["updater:get-status", 0],
      /** Refused while an agent works. */
      quitAndInstall: ["updater:quit-and-install", 0],
    },
    subscriptions: { onStatusChanged: ["updater:status-changed", 1] },
  },
  kestrun: {
    requests: {
      /** Begins a report with what the program knows about the failure. */
      prepareIssueReport: ["issue-report:prepare", 1],
      issueReportDraft: ["issue-report:draft", 0],
      /** Null discards the saved draft. */
      saveIssueReportDraft: ["issue-report:save-draft", 1],
      submitIssueReport: ["issue-report:submit", 1],
      /** False when the user cancelled. */
      exportIssueReport: ["issue-report:export", 1],
      /** The user's reports from this offset on. */
      issueReports: ["issue-report:mine", 1],
      issueReportDetail: ["issue-report:detail", 1],
    },
    subscriptions: {},
  },
} as const satisfies Record<string, { requests: RequestMembers; subscriptions: SubscriptionMembers }>;

// --- Types -------------------------------------------------------------------------------------------------------------

type Reply<Channel extends keyof Requests> = Requests[Channel]["reply"];

type RequestCalls<Table extends RequestMembers> = {
  readonly [Member in keyof Table]: (
    ...args: Requests[Table[Member][0]]["args"]
  ) => Promise<Requests[Table[Member][0]]["reply"]>;
};

type SyncCalls<Table extends SyncMembers> = {
  readonly [Member in keyof Table]: (
    ...args: SyncSends[Table[Member][0]]["args"]
  ) => SyncSends[Table[Member][0]]["reply"];
};

type Subscriptions<Table extends SubscriptionMembers> = {
  readonly [Member in keyof Table]: (
    callback: (...values: Table[Member][1] extends 0 ? [] : Events[Table[Member][0]]) => void,
  ) => Unsubscribe;
};

export type Unsubscribe = () => void;

type Groups = {
  readonly [Group in keyof typeof GROUP_MEMBERS]: RequestCalls<(typeof GROUP_MEMBERS)[Group]["requests"]> &
    Subscriptions<(typeof GROUP_MEMBERS)[Group]["subscriptions"]>;
};

/**
 * Specialists, the skill library and the market. Each member sends one record made from its arguments. A bad argument
 * makes the call throw at once.
 */
export interface AgentMarketBridge {
  getState(): Promise<Reply<"agent-market:state">>;
  /** The built-in main agent comes first. */
  listAgents(): Promise<Reply<"agent-market:agents:list">>;
  createAgent(input: CreateAgentPersonaInput): Promise<Reply<"agent-market:agents:create">>;
  updateAgent(id: string, updates: UpdateAgentPersonaInput["updates"]): Promise<Reply<"agent-market:agents:update">>;
  deleteAgent(id: string): Promise<Reply<"agent-market:agents:delete">>;
  listLibrary(): Promise<Reply<"agent-market:library:list">>;
  createLibrarySkill(input: CreateLibrarySkillInput): Promise<Reply<"agent-market:library:create">>;
  getLibrarySkill(slug: string): Promise<Reply<"agent-market:library:get">>;
  updateLibrarySkill(input: UpdateLibrarySkillInput): Promise<Reply<"agent-market:library:update">>;
  setLibrarySkillEnabled(slug: string, enabled: boolean): Promise<Reply<"agent-market:library:set-enabled">>;
  removeLibrarySkill(slug: string): Promise<Reply<"agent-market:library:remove">>;
  setWorkspaceLibrarySkillEnabled(
    workspaceSlug: string,
    slug: string,
    enabled: boolean,
  ): Promise<Reply<"agent-market:library:set-workspace-enabled">>;
  /** Binds a specialist to a session for good. */
  assignSessionSpecialist(
    sessionId: string,
    agentId: string,
  ): Promise<Reply<"agent-market:sessions:assign-specialist">>;
  getMarket(): Promise<Reply<"agent-market:market:view">>;
  addMarketAgents(templateIds: string[]): Promise<Reply<"agent-market:market:add-agents">>;
  installMarketSkill(skillId: string): Promise<Reply<"agent-market:market:install-skill">>;
}

/** What every page window finds as its global `pageBridge`. */
export interface PageBridge
  extends RequestCalls<typeof REQUEST_MEMBERS>,
    SyncCalls<typeof SYNC_MEMBERS>,
    Subscriptions<typeof SUBSCRIPTION_MEMBERS>,
    Groups {
  readonly agentMarket: AgentMarketBridge;
  /** The team edition's data. Nothing answers in this edition, so every call rejects. */
  readonly velmoraMvp: VelmoraMvpBridge;
  readonly velmoraWorkspaceSync: WorkspaceSyncBridge;
  readonly kestrun: Groups["kestrun"] & KestrunBridge;
  /** The local path of a dropped or picked file; empty when there is none behind it. */
  getPathForFile(file: PageFile): string;
  /** The page's own window has changed its size. */
  onWindowResize(callback: () => void): Unsubscribe;
}
