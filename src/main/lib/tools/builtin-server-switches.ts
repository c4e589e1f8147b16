// Which of the built-in servers are switched on.
import type { AppSettings } from "@velmora/shared/types/settings.ts";
import { getSettings } from "../settings/settings-service.ts";

const OFF_UNTIL_SWITCHED_ON: ReadonlySet<string> = new Set(["computer-use"]);

export function isBuiltinMcpDefaultDisabled(id: string): boolean {
  return OFF_UNTIL_SWITCHED_ON.has(id);
}

/** The workspace's own switch decides; without one, the settings do. */
export function isBuiltinMcpUserEnabled(
  id: string,
  workspaceOverrides: Readonly<Record<string, boolean>> = {},
  settings: Pick<AppSettings, "builtinMcpEnabledIds" | "builtinMcpDisabledIds"> = getSettings(),
): boolean {
  if (Object.hasOwn(workspaceOverrides, id)) return workspaceOverrides[id] === true;
  if (isBuiltinMcpDefaultDisabled(id)) return settings.builtinMcpEnabledIds?.includes(id) ?? false;
  return !settings.builtinMcpDisabledIds.includes(id);
}
