// Finds out which system's functions are available besides the browser. They are loaded when they are first used.
import type { Utility } from "../host.ts";
import type { RunProgram } from "../run-program.ts";
import type { StartMacScript } from "./mac-script.ts";
import type { Native } from "./native.ts";
import { loadUser32, type User32 } from "./user32.ts";
import { connectX11, type X11 } from "./x11.ts";

export type DesktopKind = "windows" | "macos" | "x11";

export interface SystemAccess {
  native: Native;
  run: RunProgram;
  utility: Utility;
  startMacScript: StartMacScript;
}

export interface DesktopSystem extends SystemAccess {
  /** Null if there is no screen, and on Wayland, where programs can't reserve shortcuts or change windows. */
  kind: DesktopKind | null;
  x11(): X11;
  user32(): User32;
}

export function desktopKind(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): DesktopKind | null {
  if (platform === "win32") return "windows";
  if (platform === "darwin") return "macos";
  const isWayland = Boolean(env.WAYLAND_DISPLAY) || env.XDG_SESSION_TYPE === "wayland";
  return env.DISPLAY && !isWayland ? "x11" : null;
}

export function createDesktopSystem(kind: DesktopKind | null, access: SystemAccess): DesktopSystem {
  let x11: X11 | undefined;
  let user32: User32 | undefined;
  return {
    ...access,
    kind,
    x11: () => (x11 ??= connectX11(access.native)),
    user32: () => (user32 ??= loadUser32(access.native)),
  };
}
