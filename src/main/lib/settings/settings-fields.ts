import { SETTINGS, type SettingName } from "@velmora/shared/config/settings.ts";
import type { AppSettings } from "@velmora/shared/types/settings.ts";
import { defineFields } from "../storage/record-fields.ts";

const names = Object.keys(SETTINGS) as SettingName[];

export const SETTINGS_FIELDS = defineFields<AppSettings>(
  "设置",
  Object.groupBy(names, (name) => SETTINGS[name].kind),
);
