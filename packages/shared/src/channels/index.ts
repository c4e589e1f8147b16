// All messages between pages and the core, by the names of their channels. Each group of channels is declared once, in
// a file of its own. The core, the bridge and the pages take their types from here.

import type { TeamEvents, TeamRequests } from "../team/contracts.ts";
import type { AgentEvents, AgentRequests } from "./agent.ts";
import type { AgentMarketRequests } from "./agent-market.ts";
import type { AppIconRequests } from "./app-icon.ts";
import type { AutomationEvents, AutomationRequests } from "./automation.ts";
import type { ChatEvents, ChatRequests } from "./chat.ts";
import type { ChatToolEvents, ChatToolRequests } from "./chat-tool.ts";
import type { CompanionEvents, CompanionRequests } from "./companion.ts";
import type { ComputerUseRequests } from "./computer-use.ts";
import type { DingTalkEvents, DingTalkRequests } from "./dingtalk.ts";
import type { DockBadgeRequests } from "./dock-badge.ts";
import type { EnvironmentRequests } from "./environment.ts";
import type { FeishuEvents, FeishuRequests } from "./feishu.ts";
import type { FileRequests, FileSyncSends } from "./file.ts";
import type { GithubReleaseRequests } from "./github-release.ts";
import type { InstallerEvents, InstallerRequests } from "./installer.ts";
import type { IssueReportRequests } from "./issue-report.ts";
import type { MigrationEvents, MigrationRequests } from "./migration.ts";
import type { ModelChannelEvents, ModelChannelRequests } from "./model-channel.ts";
import type { PersonalRequests } from "./personal.ts";
import type { ProxyRequests } from "./proxy.ts";
import type { QuickTaskEvents, QuickTaskRequests } from "./quick-task.ts";
import type { RemoteControlEvents, RemoteControlRequests } from "./remote-control.ts";
import type { ScratchPadRequests, ScratchPadSyncSends } from "./scratch-pad.ts";
import type { SettingsEvents, SettingsRequests, SettingsSyncSends } from "./settings.ts";
import type { StorageRequests } from "./storage.ts";
import type { SystemEvents, SystemRequests } from "./system.ts";
import type { SystemPromptRequests } from "./system-prompt.ts";
import type { TrayEvents } from "./tray.ts";
import type { UpdaterEvents, UpdaterRequests } from "./updater.ts";
import type { UserProfileRequests } from "./user-profile.ts";
import type { VoiceDictationEvents, VoiceDictationRequests } from "./voice-dictation.ts";
import type { WeChatEvents, WeChatRequests } from "./wechat.ts";
import type { WorkflowEvents, WorkflowRequests } from "./workflow.ts";

export * from "./agent.ts";
export * from "./agent-market.ts";
export * from "./app-icon.ts";
export * from "./automation.ts";
export * from "./chat.ts";
export * from "./chat-tool.ts";
export * from "./companion.ts";
export * from "./computer-use.ts";
export * from "./dingtalk.ts";
export * from "./dock-badge.ts";
export * from "./environment.ts";
export * from "./feishu.ts";
export * from "./file.ts";
export * from "./github-release.ts";
export * from "./installer.ts";
export * from "./issue-report.ts";
export * from "./migration.ts";
export * from "./model-channel.ts";
export * from "./personal.ts";
export * from "./proxy.ts";
export * from "./quick-task.ts";
export * from "./remote-control.ts";
export * from "./scratch-pad.ts";
export * from "./settings.ts";
export * from "./storage.ts";
export * from "./system.ts";
export * from "./system-prompt.ts";
export * from "./tray.ts";
export * from "./updater.ts";
export * from "./user-profile.ts";
export * from "./voice-dictation.ts";
export * from "./wechat.ts";
export * from "./workflow.ts";

/**
 * Requests of pages. Each is answered by one function of the core. If that throws, the page's call is rejected with the
 * same message.
 */
export interface Requests
  extends AgentMarketRequests,
    AgentRequests,
    AppIconRequests,
    AutomationRequests,
    ModelChannelRequests,
    ChatToolRequests,
    ChatRequests,
    CompanionRequests,
    ComputerUseRequests,
    DingTalkRequests,
    DockBadgeRequests,
    EnvironmentRequests,
    FeishuRequests,
    FileRequests,
    GithubReleaseRequests,
    InstallerRequests,
    IssueReportRequests,
    MigrationRequests,
    PersonalRequests,
    ProxyRequests,
    QuickTaskRequests,
    RemoteControlRequests,
    ScratchPadRequests,
    SettingsRequests,
    StorageRequests,
    SystemPromptRequests,
    SystemRequests,
    UpdaterRequests,
    UserProfileRequests,
    TeamRequests,
    VoiceDictationRequests,
    WeChatRequests,
    WorkflowRequests {}

/** Events that the core sends to pages, with their values. Pages don't answer them. */
export interface Events
  extends AgentEvents,
    AutomationEvents,
    ModelChannelEvents,
    ChatToolEvents,
    ChatEvents,
    CompanionEvents,
    DingTalkEvents,
    FeishuEvents,
    InstallerEvents,
    MigrationEvents,
    QuickTaskEvents,
    RemoteControlEvents,
    SettingsEvents,
    SystemEvents,
    TrayEvents,
    UpdaterEvents,
    TeamEvents,
    VoiceDictationEvents,
    WeChatEvents,
    WorkflowEvents {}

/** Requests that block the page until the core has answered. Only used by pages that are closing. */
export interface SyncSends extends FileSyncSends, ScratchPadSyncSends, SettingsSyncSends {}
