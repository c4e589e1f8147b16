// Opens files and addresses with the system's programs, and tells whether the desktop is dark.
import { spawn } from "node:child_process";
import { dirname, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import type { BrowserAccess } from "./browser/access.ts";
import type { ColorScheme } from "./color-scheme.ts";
import type { Shell } from "./host.ts";
import type { RunProgram } from "./run-program.ts";

/**
 * Returns the program and its arguments. The value is the last argument, or on Windows the variable "VELMORA_VALUE".
 */
type Command = (value: string) => [program: string, ...args: string[]];

interface SystemCommands {
  openPath: Command;
  openExternal: Command;
  showInFolder: Command;
  trash: Command;
}

const powerShell = (script: string): ReturnType<Command> => ["powershell.exe", "-NoProfile", "-Command", script];

const MAC_TRASH = `function run([path]) {
  ObjC.import("Foundation");
  const url = $.NSURL.fileURLWithPath(path);
  if (!$.NSFileManager.defaultManager.trashItemAtURLResultingItemURLError(url, null, null)) throw new Error("refused");
}`;
const WINDOWS_TRASH = `$ErrorActionPreference = 'Stop'; Add-Type -AssemblyName Microsoft.VisualBasic
$kind = if (Test-Path -LiteralPath $env:VELMORA_VALUE -PathType Container) { 'DeleteDirectory' } else { 'DeleteFile' }
[Microsoft.VisualBasic.FileIO.FileSystem]::$kind($env:VELMORA_VALUE, 'OnlyErrorDialogs', 'SendToRecycleBin')`;

/** The explorer parses its command line in its own way, and ends with code 1 even if it has succeeded. */
const EXPLORER = "explorer.exe";

const COMMANDS: Partial<Record<NodeJS.Platform, SystemCommands>> = {
  darwin: {
    openPath: (path) => ["open", path],
    openExternal: (url) => ["open", url],
    showInFolder: (path) => ["open", "-R", path],
    trash: (path) => ["osascript", "-l", "JavaScript", "-e", MAC_TRASH, path],
  },
  win32: {
    openPath: () => powerShell("Invoke-Item -LiteralPath $env:VELMORA_VALUE"),
    openExternal: () => powerShell("Start-Process $env:VELMORA_VALUE"),
    showInFolder: (path) => [EXPLORER, `/select,"${path}"`],
    trash: () => powerShell(WINDOWS_TRASH),
  },
};
const LINUX_COMMANDS: SystemCommands = {
  openPath: (path) => ["xdg-open", path],
  openExternal: (url) => ["xdg-open", url],
  showInFolder: (path) => [
    "dbus-send",
    "--session",
    "--print-reply",
    "--dest=org.freedesktop.FileManager1",
    "/org/freedesktop/FileManager1",
    "org.freedesktop.FileManager1.ShowItems",
    // Commas are encoded, since they separate files here.
    `array:string:${pathToFileURL(path).href.replaceAll(",", "%2C")}`,
    "string:",
  ],
  trash: (path) => ["gio", "trash", path],
};

/** Some programs run as long as what they have opened. One that hasn't failed after this time counts as successful. */
const OPENING_MS = 3000;

export interface ShellOptions {
  browser: Pick<BrowserAccess, "openBeside">;
  run: RunProgram;
  scheme: ColorScheme;
  platform?: NodeJS.Platform;
}

export function createShell({ browser, run, scheme, platform = process.platform }: ShellOptions): Shell {
  const commands = COMMANDS[platform] ?? LINUX_COMMANDS;

  async function finish(command: Command, value: string): Promise<void> {
    const [program, ...args] = command(value);
    const { code } = await run(program, args, { env: { VELMORA_VALUE: value }, verbatim: program === EXPLORER });
    if (code !== 0 && program !== EXPLORER) throw new Error(`${program} ended with code ${code}`);
  }

  return {
    async openPath(path) {
      try {
        await open(commands.openPath, resolve(path));
        return "";
      } catch (error) {
        return (error as Error).message;
      }
    },
    async openExternal(url) {
      const address = new URL(url).href;
      if (!browser.openBeside(address)) await open(commands.openExternal, address);
    },
    async showInFolder(path) {
      const file = resolve(path);
      try {
        await finish(commands.showInFolder, file);
      } catch {
        // If no file manager can select the file, its folder is opened.
        await open(commands.openPath, dirname(file));
      }
    },
    trash: (path) => finish(commands.trash, resolve(path)),
    prefersDark: scheme.prefersDark,
    onColorSchemeChange: scheme.onChange,
  };
}

/** The opened program goes on after this one has ended. */
function open(command: Command, value: string): Promise<void> {
  const [program, ...args] = command(value);
  const env = { ...process.env, VELMORA_VALUE: value };
  const opener = spawn(program, args, { env, stdio: "ignore", detached: true, windowsHide: true });
  opener.unref();
  return new Promise((resolve, reject) => {
    setTimeout(resolve, OPENING_MS).unref();
    opener.once("error", reject);
    opener.once("exit", (code) => {
      if (code === 0) resolve();
      else reject(new Error(`${program} could not open it (code ${code})`));
    });
  });
}
