// Requests about the application's settings.
import { getSettings, updateSettings } from "../lib/settings/settings-service.ts";
import type { Handlers } from "./handlers.ts";

export const settingsHandlers: Handlers<"settings:get" | "settings:update"> = {
  "settings:get": () => getSettings(),
  "settings:update": (_from, updates) => updateSettings(updates),
};
