// What a window does on which system, and where it may lie.
import type { AppSettings } from "@velmora/shared/types/settings.ts";
import type { Displays, Host, HostWindow, Rect } from "../../../host/host.ts";

/** Whether the pages will be dark, by the person's choice. */
export function startsDark({ themeMode, themeStyle }: AppSettings, systemPrefersDark: boolean): boolean {
  if (themeMode === "special") return themeStyle?.endsWith("-dark") ?? false;
  return themeMode === "dark" || (themeMode === "system" && systemPrefersDark);
}

/** Where people expect a closed program to stay at hand. */
export function closingOnlyHides(platform: NodeJS.Platform, hasTray: boolean): boolean {
  return platform === "darwin" || (platform === "win32" && hasTray);
}

/** A place in the middle of the primary display for a window whose own middle no display shows; else null. */
export function placeOnScreen(
  window: Rect,
  displays: Awaited<ReturnType<Displays["all"]>>,
): Pick<Rect, "x" | "y"> | null {
  const x = window.x + window.width / 2;
  const y = window.y + window.height / 2;
  const primary = displays.find((display) => display.primary) ?? displays[0];
  const isSeen = displays.some(
    ({ workArea }) =>
      x >= workArea.x && x <= workArea.x + workArea.width && y >= workArea.y && y <= workArea.y + workArea.height,
  );
  if (isSeen || !primary) return null;
  const { workArea } = primary;
  return {
    x: Math.round(workArea.x + (workArea.width - window.width) / 2),
    y: Math.round(workArea.y + (workArea.height - window.height) / 2),
  };
}

/** On macOS a program without a window goes on running. */
export function quitWithLastWindow({ app, windows }: Pick<Host, "app" | "windows">, window: HostWindow): void {
  window.on("closed", () => {
    if (app.platform !== "darwin" && windows.all().length === 0) app.quit();
  });
}
