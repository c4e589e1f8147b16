// The application's settings as they stand in "settings.json", with the values that hold until a person chooses others.
// Members with a default are always present in what the settings service returns; the others are absent until written,
// and whoever reads them applies its own fallback.
import type { EnvironmentCheckResult } from "./environment.ts";
import type { ReasoningLevel } from "./model-channel.ts";

export type ThemeMode = "light" | "dark" | "system" | "special";

export type ThemeStyle =
  | "default"
  | "ocean-light"
  | "ocean-dark"
  | "forest-light"
  | "forest-dark"
  | "slate-light"
  | "slate-dark"
  | "terminal-dark";

export type InterfaceVariant = "classic" | "modern";

export type MarkdownFontSize = "small" | "medium" | "large";

export type WindowsShellPreference = "auto" | "git-bash" | "wsl";

/** What a person is reminded of by a notification, each with a sound of its own. */
export type ReminderKind = "taskComplete" | "permissionRequest" | "exitPlanMode";

/** The main window's normal bounds, restored when it opens again. */
export interface MainWindowState {
  width: number;
  height: number;
  x?: number;
  y?: number;
  isMaximized: boolean;
}

export interface SavedTab {
  id: string;
  type: string;
  sessionId: string;
  title: string;
}

export interface SavedTabState {
  tabs: SavedTab[];
  activeTabId: string | null;
  /** In files of older versions, which told the active tab by panel. Only read. */
  splitLayout?: { panels?: { activeTabId?: string }[]; focusedPanelIndex?: number };
}

/** A key combination by platform: null pauses the shortcut, absent means its default. */
export interface ShortcutOverride {
  mac?: string | null;
  win?: string | null;
}

export interface VoiceDictationPreferences {
  enabled?: boolean;
  provider?: string;
  appId?: string;
  resourceId?: string;
  language?: string;
  endpointMode?: string;
  outputMode?: string;
  customHotwords?: string;
}

export interface AgentThinking {
  type: "adaptive" | "disabled";
}

/** The model that describes images for models without image input. Used only when all three members are set. */
export interface VisionRelaySettings {
  enabled: boolean;
  channelId?: string;
  modelId?: string;
}

/** Mirroring of desktop sessions into Feishu groups through one bot. */
export interface FeishuSessionMirrorSettings {
  mode: "off" | "stream";
  botId?: string;
}

/** Settings that are always present. */
export interface DefaultedSettings {
  themeMode: ThemeMode;
  interfaceVariant: InterfaceVariant;
  notificationsEnabled: boolean;
  longTextPasteAsAttachmentEnabled: boolean;
  richTextRenderingEnabled: boolean;
  /** "pi"; files of older versions may name another runtime. */
  agentRuntime: string;
  agentThinking: AgentThinking;
  windowsShellPreference: WindowsShellPreference;
  visionRelay: VisionRelaySettings;
  /** Built-in MCP servers that are on by default and switched off. */
  builtinMcpDisabledIds: string[];
  computerUseAlwaysAllowedApps: string[];
  feishuSessionMirror: FeishuSessionMirrorSettings;
  onboardingCompleted: boolean;
  environmentCheckSkipped: boolean;
}

export interface AppSettings extends DefaultedSettings {
  themeStyle?: ThemeStyle;
  markdownFontSize?: MarkdownFontSize;
  appIconVariant?: string;
  mainWindowState?: MainWindowState;
  tabState?: SavedTabState;
  scratchPadActive?: boolean;
  notificationSoundEnabled?: boolean;
  notificationSounds?: Partial<Record<ReminderKind, string>>;
  stickyUserMessageEnabled?: boolean;
  sessionHoverPreviewEnabled?: boolean;
  shortcutOverrides?: Record<string, ShortcutOverride>;
  /** Messages are sent with the command or control key and Enter. */
  sendWithCmdEnter?: boolean;
  voiceDictation?: VoiceDictationPreferences;
  /** Default channel and model for new work, for bot chats and for the phone. */
  agentChannelId?: string;
  agentModelId?: string;
  /** The channels that agents may use. */
  agentChannelIds?: string[];
  /** The current project. */
  agentWorkspaceId?: string;
  /** Reasoning effort of agent runs, fitted to the levels of the model. */
  agentEffort?: ReasoningLevel;
  /** Reasoning level given to new sessions. */
  defaultOpenAIThinkingLevel?: ReasoningLevel;
  /** Cost and turn limits of a run, applied when above 0. */
  agentMaxBudgetUsd?: number;
  agentMaxTurns?: number;
  agentAutomationGroupOrder?: number;
  agentMarketPreviewEnabled?: boolean;
  /** Built-in MCP servers that are off by default and switched on. */
  builtinMcpEnabledIds?: string[];
  /** Version of the managed browser's risk notice that the person has confirmed. */
  browserRiskDisclaimerVersion?: number;
  /** Days without a change after which work is archived; 0 for never. */
  archiveAfterDays?: number;
  autoCleanupTempOnStart?: boolean;
  /** Days after which the transcripts of archived work are removed at start; 0 for never. */
  autoCleanupArchivedDays?: number;
  /** The last check of the person's tools. */
  lastEnvironmentCheck?: EnvironmentCheckResult;
}

export const DEFAULT_THEME_MODE: ThemeMode = "light";
export const DEFAULT_INTERFACE_VARIANT: InterfaceVariant = "modern";
export const DEFAULT_AGENT_RUNTIME = "pi";

/** A new record for each caller, so that nobody can change the defaults. */
export function createDefaultSettings(): DefaultedSettings {
  return {
    themeMode: DEFAULT_THEME_MODE,
    interfaceVariant: DEFAULT_INTERFACE_VARIANT,
    notificationsEnabled: true,
    longTextPasteAsAttachmentEnabled: false,
    richTextRenderingEnabled: false,
    agentRuntime: DEFAULT_AGENT_RUNTIME,
    agentThinking: { type: "adaptive" },
    windowsShellPreference: "auto",
    visionRelay: { enabled: false },
    builtinMcpDisabledIds: [],
    computerUseAlwaysAllowedApps: [],
    feishuSessionMirror: { mode: "off" },
    onboardingCompleted: false,
    environmentCheckSkipped: false,
  };
}
