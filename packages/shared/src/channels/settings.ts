// The application's settings and theme.
import type { AppSettings } from "../types/settings.ts";

export const SETTINGS_IPC_CHANNELS = {
  GET: "settings:get",
  UPDATE: "settings:update",
  GET_SYSTEM_THEME: "settings:get-system-theme",
  UPDATE_SYNC: "settings:update-sync",
  ON_SYSTEM_THEME_CHANGED: "settings:system-theme-changed",
  ON_THEME_SETTINGS_CHANGED: "settings:theme-settings-changed",
} as const;

export interface SettingsRequests {
  "settings:get": { args: []; reply: AppSettings };
  /** A member without a value is removed; null is stored. */
  "settings:update": { args: [updates: Partial<AppSettings>]; reply: AppSettings };
  /** True when the system uses dark colours. */
  "settings:get-system-theme": { args: []; reply: boolean };
}

export interface SettingsSyncSends {
  /** False when the settings could not be written. */
  "settings:update-sync": { args: [updates: Partial<AppSettings>]; reply: boolean };
}

export interface SettingsEvents {
  /** To every window: true when the system uses dark colours. */
  "settings:system-theme-changed": [dark: boolean];
  /** To every window but the one that made the change. */
  "settings:theme-settings-changed": [theme: Pick<AppSettings, "themeMode" | "themeStyle" | "interfaceVariant">];
}
