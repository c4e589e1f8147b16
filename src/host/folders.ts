// The person's own folders. The system is asked each time, since they can be moved.
import { mkdir } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import type { Folders } from "./host.ts";
import type { RunProgram } from "./run-program.ts";

const FOLDERS = {
  Downloads: {
    xdg: "DOWNLOAD",
    windows: "(New-Object -ComObject Shell.Application).NameSpace('shell:Downloads').Self.Path",
  },
  Desktop: { xdg: "DESKTOP", windows: "[Environment]::GetFolderPath('Desktop')" },
};

export interface FoldersOptions {
  /** Null if the system can't be asked. The folders are then in `home`. */
  run: RunProgram | null;
  home?: string;
  platform?: NodeJS.Platform;
}

export function createFolders({ run, home = homedir(), platform = process.platform }: FoldersOptions): Folders {
  async function askSystem(name: keyof typeof FOLDERS): Promise<string> {
    if (!run || platform === "darwin") return "";
    const { xdg, windows } = FOLDERS[name];
    const script = `[Console]::OutputEncoding = [Text.Encoding]::UTF8; ${windows}`;
    const asked =
      platform === "win32" ? run("powershell.exe", ["-NoProfile", "-Command", script]) : run("xdg-user-dir", [xdg]);
    // Some Linux systems don't have the program.
    const { code, output } = await asked.catch(() => ({ code: 1, output: "" }));
    const path = code === 0 ? output.trim() : "";
    // `xdg-user-dir` returns the home folder if a folder was never set.
    return path.replace(/\/$/, "") === home ? "" : path;
  }

  async function find(name: keyof typeof FOLDERS): Promise<string> {
    const path = (await askSystem(name)) || join(home, name);
    await mkdir(path, { recursive: true });
    return path;
  }

  return { downloads: () => find("Downloads"), desktop: () => find("Desktop") };
}
