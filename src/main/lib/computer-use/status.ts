// Whether computer use is possible on this machine, before the system was asked for permissions.
import type { ComputerUseStatus } from "@velmora/shared/types/computer-use.ts";

export const UNSUPPORTED = "当前版本仅支持 macOS 和 Windows";

export function initialStatus(platform: NodeJS.Platform): ComputerUseStatus {
  if (platform === "win32") return { supported: true, platform: "windows", available: true };
  if (platform !== "darwin")
    return { supported: false, platform: "unsupported", available: false, reason: UNSUPPORTED };
  return { supported: true, platform: "macos", available: false, reason: "启用后检查屏幕录制与辅助功能权限" };
}
