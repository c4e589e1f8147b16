// Whether the system's desktop is dark. Open pages report changes at once. Before there is one, the system's setting is
// read.
import { setTimeout as pause } from "node:timers/promises";
import type { BrowserAccess } from "./browser/access.ts";
import { Emitter } from "./emitter.ts";
import type { Off } from "./host.ts";
import type { RunProgram } from "./run-program.ts";

export interface ColorScheme {
  prefersDark(): boolean;
  onChange(listener: (dark: boolean) => void): Off;
}

const SYSTEM_SETTING: Partial<Record<NodeJS.Platform, string[]>> = {
  linux: ["gsettings", "get", "org.gnome.desktop.interface", "color-scheme"],
  darwin: ["defaults", "read", "-g", "AppleInterfaceStyle"],
  win32: [
    "reg",
    "query",
    "HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize",
    "/v",
    "AppsUseLightTheme",
  ],
};
const DARK = /dark|REG_DWORD\s+0x0\b/i;
const RETRY_MS = 1000;

/** Assumes a light desktop at first. Without a desktop, only pages know. */
export function watchColorScheme(
  browser: Pick<BrowserAccess, "page">,
  run: RunProgram | null,
  platform: NodeJS.Platform = process.platform,
): ColorScheme {
  const events = new Emitter<{ change: (dark: boolean) => void }>();
  let dark = false;
  void follow();

  async function follow(): Promise<never> {
    if (run && (await readSystemSetting(run, platform))) tell(true);
    for (;;) {
      try {
        // Resolves as soon as the page sees a change.
        const seen = await browser.page()?.run(`new Promise((resolve) => {
          const query = matchMedia("(prefers-color-scheme: dark)");
          const compare = () => query.matches !== ${dark} && resolve(query.matches);
          query.addEventListener("change", compare);
          compare();
        })`);
        if (typeof seen === "boolean") {
          tell(seen);
          continue;
        }
      } catch {
        // The page was closed or loaded again.
      }
      await pause(RETRY_MS, undefined, { ref: false });
    }
  }

  function tell(seen: boolean): void {
    dark = seen;
    events.emit("change", dark);
  }

  return { prefersDark: () => dark, onChange: (listener) => events.on("change", listener) };
}

async function readSystemSetting(run: RunProgram, platform: NodeJS.Platform): Promise<boolean> {
  const [program, ...args] = SYSTEM_SETTING[platform] ?? [];
  if (!program) return false;
  try {
    return DARK.test((await run(program, args)).output);
  } catch {
    return false;
  }
}
