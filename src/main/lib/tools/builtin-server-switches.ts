// Which of the built-in servers are switched on.
import { getSettings } from "../settings/settings-service.ts";

const OFF_UNTIL_SWITCHED_ON: ReadonlySet<string> = new Set(["computer-use"]);

export function isBuiltinMcpDefaultDisabled(id: string): boolean {
  return OFF_UNTIL_SWITCHED_ON.has(id);
}

/** If the workspace has no switch of its own, that of the settings counts. */
export function isBuiltinMcpUserEnabled(
  id: string,
  workspaceOverrides: Readonly<Record<string, boolean>> = {},
): boolean {
  if (Object.hasOwn(workspaceOverrides, id)) return workspaceOverrides[id] === true;
  const settings = getSettings();
  if (isBuiltinMcpDefaultDisabled(id)) return settings.builtinMcpEnabledIds?.includes(id) ?? false;
  return !settings.builtinMcpDisabledIds.includes(id);
}
