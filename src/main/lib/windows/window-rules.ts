// The behaviour of windows on each system, and where they can be placed.
import { join } from "node:path";
import type { AppSettings } from "@velmora/shared/types/settings.ts";
import type { Displays, Host, HostWindow, Rect } from "../../../host/host.ts";

export const BRIDGE_SCRIPT = join(import.meta.dirname, "../../../../dist/pages/bridge.js");

/** The background of a window until its page has loaded. */
export const pageBackground = (dark: boolean): string => (dark ? "#1c1c1e" : "#faf7f0");

export function holdsMiddleOf(area: Rect, window: Rect): boolean {
  const x = window.x + window.width / 2;
  const y = window.y + window.height / 2;
  return x >= area.x && x <= area.x + area.width && y >= area.y && y <= area.y + area.height;
}

/** Whether the pages will be dark, according to the settings. */
export function startsDark({ themeMode, themeStyle }: AppSettings, systemPrefersDark: boolean): boolean {
  if (themeMode === "special") return themeStyle?.endsWith("-dark") ?? false;
  return themeMode === "dark" || (themeMode === "system" && systemPrefersDark);
}

/**
 * Whether closing the window only hides it. This is so where people expect a closed program to be available in the
 * background.
 */
export function closingOnlyHides(platform: NodeJS.Platform, hasTray: boolean): boolean {
  return platform === "darwin" || hasTray;
}

const AFTER_FULL_SCREEN_MS = 160;
const FULL_SCREEN_LIMIT_MS = 1000;

/** A full-screen window must leave that mode first, since it would leave an empty space behind. */
export async function hideMacMainWindowAfterClose(window: HostWindow): Promise<void> {
  if (window.isFullScreen()) {
    await new Promise((resolve) => {
      setTimeout(resolve, FULL_SCREEN_LIMIT_MS);
      void window.leaveFullScreen().then(() => setTimeout(resolve, AFTER_FULL_SCREEN_MS));
    });
  }
  if (window.alive()) window.hide();
}

/**
 * Returns a position in the middle of the main display if the window's own middle isn't on any display. Otherwise null.
 */
export function placeOnScreen(
  window: Rect,
  displays: Awaited<ReturnType<Displays["all"]>>,
): Pick<Rect, "x" | "y"> | null {
  const primary = displays.find((display) => display.primary) ?? displays[0];
  const isSeen = displays.some(({ workArea }) => holdsMiddleOf(workArea, window));
  if (isSeen || !primary) return null;
  const { workArea } = primary;
  return {
    x: Math.round(workArea.x + (workArea.width - window.width) / 2),
    y: Math.round(workArea.y + (workArea.height - window.height) / 2),
  };
}

/** On macOS, and if there is an icon in the tray, the program goes on without a window. */
export function quitWithLastWindow(
  { app, windows, tray }: Pick<Host, "app" | "windows" | "tray">,
  window: HostWindow,
): void {
  window.on("closed", () => {
    if (app.platform !== "darwin" && !tray.isShown() && windows.all().length === 0) app.quit();
  });
}
