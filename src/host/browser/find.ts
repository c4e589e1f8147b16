// Finds the browser that shows the program's windows.
import { accessSync, constants, readFileSync, realpathSync, statSync } from "node:fs";
import { basename, delimiter, join, posix, win32 } from "node:path";

const LINUX_NAMES = [
  "google-chrome-stable",
  "google-chrome",
  "chromium",
  "chromium-browser",
  "microsoft-edge-stable",
  "microsoft-edge",
];
const MAC_PROGRAMS = [
  "Google Chrome.app/Contents/MacOS/Google Chrome",
  "Chromium.app/Contents/MacOS/Chromium",
  "Microsoft Edge.app/Contents/MacOS/Microsoft Edge",
];
const WINDOWS_PROGRAMS = ["Google\\Chrome\\Application\\chrome.exe", "Microsoft\\Edge\\Application\\msedge.exe"];

const NOT_UBUNTUS = process.platform === "linux" ? "（Ubuntu 自带的 Chromium 除外）" : "";
export const NO_BROWSER = `没有找到可用的浏览器：请安装 Chrome、Edge 或 Chromium${NOT_UBUNTUS}。`;

export interface FindOptions {
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
  isProgram?: (path: string) => boolean;
}

/** `VELMORA_BROWSER` contains the path of a certain one. Null if none is installed. */
export function findBrowser(options: FindOptions = {}): string | null {
  const { platform = process.platform, env = process.env, isProgram = canRun } = options;
  if (env.VELMORA_BROWSER) return isProgram(env.VELMORA_BROWSER) ? env.VELMORA_BROWSER : null;
  return candidates(platform, env).find((path) => isProgram(path) && !isSnap(path)) ?? null;
}

function candidates(platform: NodeJS.Platform, env: NodeJS.ProcessEnv): string[] {
  if (platform === "darwin") {
    const folders = ["/Applications", posix.join(env.HOME ?? "", "Applications")];
    return MAC_PROGRAMS.flatMap((program) => folders.map((folder) => posix.join(folder, program)));
  }
  if (platform === "win32") {
    const folders = [env.ProgramFiles, env["ProgramFiles(x86)"], env.LOCALAPPDATA].filter(
      (folder) => folder !== undefined,
    );
    return WINDOWS_PROGRAMS.flatMap((program) => folders.map((folder) => win32.join(folder, program)));
  }
  const folders = (env.PATH ?? "").split(delimiter).filter(Boolean);
  return LINUX_NAMES.flatMap((name) => folders.map((folder) => join(folder, name)));
}

function canRun(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

const LONGEST_SCRIPT = 10_000;

/** Ubuntu's own Chromium is kept from hidden folders, and so from the program's data. */
function isSnap(path: string): boolean {
  try {
    if (basename(realpathSync(path)) === "snap") return true;
    // Ubuntu also has a script of this name, which leads to the same.
    const mayLead = basename(path) === "chromium-browser" && statSync(path).size < LONGEST_SCRIPT;
    return mayLead && readFileSync(path, "utf8").includes("/snap/bin/");
  } catch {
    return false;
  }
}
