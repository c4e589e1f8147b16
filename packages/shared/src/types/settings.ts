// What the values of the settings are made of.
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

/** What "settings.json" holds. Each setting is declared in `config/settings.ts`. */
export type AppSettings = SettingValues;
