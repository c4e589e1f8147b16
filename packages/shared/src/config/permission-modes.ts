// The permission modes of an agent session: whether its tools run without asking, or whether it only plans.

/** In the order in which the composer switches through them. */
export const VELMORA_PERMISSION_MODES = ["bypassPermissions", "plan"] as const;

export type VelmoraPermissionMode = (typeof VELMORA_PERMISSION_MODES)[number];

export const VELMORA_DEFAULT_PERMISSION_MODE: VelmoraPermissionMode = "bypassPermissions";

export interface PermissionModeConfig {
  /** What the agent loop calls this mode. */
  sdkMode: VelmoraPermissionMode;
  label: string;
  description: string;
}

export const VELMORA_PERMISSION_MODE_CONFIG: Record<VelmoraPermissionMode, PermissionModeConfig> = {
  bypassPermissions: {
    sdkMode: "bypassPermissions",
    label: "完全自动",
    description: "操作自动允许，少数重要的仍会问你",
  },
  plan: { sdkMode: "plan", label: "计划模式", description: "先查资料、写计划，你批准后才动手；MCP 工具照常可用" },
};

export function isVelmoraPermissionMode(mode: unknown): mode is VelmoraPermissionMode {
  return VELMORA_PERMISSION_MODES.some((known) => known === mode);
}

/** Turns the modes of earlier versions into the default one. */
export function migratePermissionMode(mode: string): VelmoraPermissionMode {
  return isVelmoraPermissionMode(mode) ? mode : VELMORA_DEFAULT_PERMISSION_MODE;
}
