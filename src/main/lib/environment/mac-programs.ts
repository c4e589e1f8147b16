// The programs of macOS in which people open the files and folders of their projects.
import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { InstalledEditor } from "@velmora/shared/types/files.ts";
import { execFileAsync } from "./run-command.ts";

/** Only these programs can open single files. */
export const EDITORS: readonly string[] = [
  "Visual Studio Code",
  "Cursor",
  "Sublime Text",
  "Windsurf",
  "Zed",
  "CotEditor",
  "IntelliJ IDEA",
  "Xcode",
  "TextEdit",
];
const OPEN_LIMIT_MS = 5000;

export function findEditors(): InstalledEditor[] {
  return EDITORS.flatMap((name) => {
    const places = ["/Applications", join(homedir(), "Applications")].map((folder) => join(folder, `${name}.app`));
    const path = places.find((place) => existsSync(place));
    return path ? [{ name, path }] : [];
  });
}

export async function openInEditor(editor: string, path: string): Promise<void> {
  // Not reported: the editor itself tells the person if it can't open the file.
  await execFileAsync("open", ["-a", editor, path], { timeout: OPEN_LIMIT_MS }).catch(() => {});
}

export async function openInTerminal(folder: string): Promise<void> {
  const terminal = spawn("open", ["-a", "Terminal", folder], { detached: true, stdio: "ignore" });
  await new Promise((started, failed) => terminal.once("spawn", started).once("error", failed));
  terminal.unref();
}
