// The application's settings and theme.
import type { AppSettings } from "../types/settings.ts";
import { type ByChannel, request } from "./request.ts";

export const SETTINGS_REQUESTS = {
  getSettings: request("settings:get").as<() => AppSettings>(0),
  /** A member without a value is removed; null is stored. Gives the settings after the change. */
  updateSettings: request("settings:update").as<(updates: Partial<AppSettings>) => AppSettings>(1),
  /** True when the system uses dark colours. */
  getSystemTheme: request("settings:get-system-theme").as<() => boolean>(0),
};

export type SettingsRequests = ByChannel<typeof SETTINGS_REQUESTS>;

export const SETTINGS_SYNC_SENDS = {
  /** For a page that is closing: stands still until the settings are written, and says whether they were. */
  updateSettingsSync: request("settings:update-sync").as<(updates: Partial<AppSettings>) => boolean>(1),
};

export type SettingsSyncSends = ByChannel<typeof SETTINGS_SYNC_SENDS>;

export interface SettingsEvents {
  /** All settings, as they are now. */
  "settings:changed": [settings: AppSettings];
  /** To every window: true when the system uses dark colours. */
  "settings:system-theme-changed": [dark: boolean];
  /** To every window but the one that made the change. */
  "settings:theme-settings-changed": [theme: Pick<AppSettings, "themeMode" | "themeStyle" | "interfaceVariant">];
}
