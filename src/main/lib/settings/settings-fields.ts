// The types of the settings' members.
import type { AppSettings } from "@velmora/shared/types/settings.ts";
import { defineFields } from "../storage/record-fields.ts";

export const SETTINGS_FIELDS = defineFields<AppSettings>("设置", {
  text: [
    "themeMode",
    "themeStyle",
    "interfaceVariant",
    "markdownFontSize",
    "appIconVariant",
    "agentRuntime",
    "agentChannelId",
    "agentModelId",
    "agentWorkspaceId",
    "agentEffort",
    "defaultOpenAIThinkingLevel",
    "windowsShellPreference",
  ],
  number: [
    "agentMaxBudgetUsd",
    "agentMaxTurns",
    "agentAutomationGroupOrder",
    "browserRiskDisclaimerVersion",
    "archiveAfterDays",
    "autoCleanupArchivedDays",
  ],
  flag: [
    "notificationsEnabled",
    "notificationSoundEnabled",
    "longTextPasteAsAttachmentEnabled",
    "richTextRenderingEnabled",
    "onboardingCompleted",
    "environmentCheckSkipped",
    "scratchPadActive",
    "stickyUserMessageEnabled",
    "sessionHoverPreviewEnabled",
    "sendWithCmdEnter",
    "agentMarketPreviewEnabled",
    "autoCleanupTempOnStart",
  ],
  texts: ["agentChannelIds", "builtinMcpEnabledIds", "builtinMcpDisabledIds"],
  record: [
    "mainWindowState",
    "tabState",
    "notificationSounds",
    "shortcutOverrides",
    "voiceDictation",
    "agentThinking",
    "visionRelay",
    "feishuSessionMirror",
    "lastEnvironmentCheck",
  ],
});
