// The types of values in the settings.
import type { SettingValues } from "../config/settings.ts";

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

/** The events about which people get a notification. Each has a sound of its own. */
export type ReminderKind = "taskComplete" | "permissionRequest" | "exitPlanMode";

/** The position and size of the main window, which are restored when it opens again. */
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
  /** Only present in files of older versions, which stored the active tab for each panel. Never written. */
  splitLayout?: { panels?: { activeTabId?: string }[]; focusedPanelIndex?: number };
}

/** The keys of a shortcut for each system. Null switches the shortcut off. If absent, it has its default keys. */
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

/** The model that describes images for models that can't read them. Only used if all three fields are set. */
export interface VisionRelaySettings {
  enabled: boolean;
  channelId?: string;
  modelId?: string;
}

/** How desktop sessions are shown in Feishu groups through a bot. */
export interface FeishuSessionMirrorSettings {
  mode: "off" | "stream";
  botId?: string;
}

/** The content of "settings.json". Each setting is declared in `config/settings.ts`. */
export type AppSettings = SettingValues;
