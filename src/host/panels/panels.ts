// Small windows without a frame that are above all others, as far as the system allows that.
import { oneAtATime } from "@velmora/shared/utils/one-at-a-time.ts";
import type { Panel, PanelOptions, Panels, Windows } from "../host.ts";
import type { DesktopSystem } from "../system/desktop-system.ts";
import { createBrowserPanel } from "./browser-panel.ts";
import { createMacIndicator } from "./mac-indicator.ts";
import type { SystemWindows } from "./system-windows.ts";
import { createWin32Windows } from "./win32-windows.ts";
import { createX11Windows } from "./x11-windows.ts";

/** Null if programs can't change the browser's windows. */
export function systemWindows(system: DesktopSystem): SystemWindows | null {
  if (system.kind === "x11") return createX11Windows(system.native, system.x11());
  return system.kind === "windows" ? createWin32Windows(system.user32()) : null;
}

export function createPanels(system: DesktopSystem, windows: Windows): Panels {
  /** One after another, because each panel gets the focus for a moment and must give it back to the right window. */
  const inOrder = oneAtATime();

  async function create(options: PanelOptions): Promise<Panel> {
    if (options.kind === "indicator") {
      if (system.kind === "macos") return createMacIndicator(system.startMacScript, options);
      if (!system.kind) throw new Error("this desktop has no panels");
    }
    return createBrowserPanel(windows, systemWindows(system), options);
  }

  return {
    available: () => system.kind !== null,
    create: (options) => inOrder(() => create(options)),
  };
}
