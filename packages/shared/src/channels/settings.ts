// The application's settings and theme.
import type { AppSettings } from "../types/settings.ts";
import { type ByChannel, request } from "./request.ts";

export const SETTINGS_REQUESTS = {
  getSettings: request("settings:get").as<() => AppSettings>(0),
  /** Returns all settings after the change. A setting without a value is removed, but null is stored. */
  updateSettings: request("settings:update").as<(updates: Partial<AppSettings>) => AppSettings>(1),
  /** Returns true if the system uses dark colours. */
  getSystemTheme: request("settings:get-system-theme").as<() => boolean>(0),
};

export type SettingsRequests = ByChannel<typeof SETTINGS_REQUESTS>;

export const SETTINGS_SYNC_SENDS = {
  /** For a page that is closing. Blocks it until the settings are written, and returns whether that worked. */
  updateSettingsSync: request("settings:update-sync").as<(updates: Partial<AppSettings>) => boolean>(1),
};

export type SettingsSyncSends = ByChannel<typeof SETTINGS_SYNC_SENDS>;

export interface SettingsEvents {
  /** All settings after a change. */
  "settings:changed": [settings: AppSettings];
  /** Sent to all windows. The value is true if the system uses dark colours. */
  "settings:system-theme-changed": [dark: boolean];
  /** Sent to all windows except the one that has made the change. */
  "settings:theme-settings-changed": [theme: Pick<AppSettings, "themeMode" | "themeStyle" | "interfaceVariant">];
}
