// The few lines that a system's own shell runs: they find the version's Node.js, and hand everything else to it.
import { nodeProgram, START_SCRIPT } from "../../src/main/lib/updater/installation.ts";

export interface ShellScript {
  name: string;
  text: string;
}

const INSTALL_SCRIPT = "scripts/installed/install.ts";
/** macOS marks all that was downloaded, and refuses to load marked modules. */
const ALLOW_MODULES = 'xattr -dr com.apple.quarantine "$folder" 2>/dev/null';

/** The script that starts the program. It is in the same folder as the file "current", which names the version. */
export function launcherFor(platform: string): ShellScript {
  if (platform === "win32") {
    return cmd("velmora", ['set /p version=<"%~dp0current"', 'set "folder=%~dp0versions\\%version%\\"'], START_SCRIPT);
  }
  return sh("velmora", ['folder="$folder/versions/$(cat "$folder/current")"'], START_SCRIPT);
}

/** The script that installs the program. It is in the top folder of an archive. */
export function installerFor(platform: string): ShellScript {
  if (platform !== "win32") return sh("install.sh", platform === "darwin" ? [ALLOW_MODULES] : [], INSTALL_SCRIPT);
  const { name, text } = cmd("install", ['set "folder=%~dp0"'], INSTALL_SCRIPT);
  // After a double click, the console would close before anybody could read it.
  return { name, text: `${text}if "%~1"=="" pause\r\n` };
}

/**
 * Beside the launcher, for the Start menu and the two kinds of file: Windows' script host starts the launcher without a console,
 * whose window could be closed, and would end everything.
 */
export const HIDDEN_START: ShellScript = {
  name: "velmora-hidden.js",
  text: [
    'var launcher = WScript.ScriptFullName.replace(/[^\\\\]*$/, "velmora.cmd");',
    `var file = WScript.Arguments.length > 0 ? '"' + WScript.Arguments(0) + '"' : "";`,
    'new ActiveXObject("Shell.Application").ShellExecute(launcher, file, "", "open", 0);',
    "",
  ].join("\r\n"),
};

function sh(name: string, lines: string[], script: string): ShellScript {
  const ownFolder = 'folder=$(dirname "$(readlink -f "$0" 2>/dev/null || printf %s "$0")")';
  const run = `exec "$folder/${nodeProgram("linux")}" "$folder/${script}" "$@"`;
  return { name, text: ["#!/bin/sh", ownFolder, ...lines, run, ""].join("\n") };
}

function cmd(name: string, lines: string[], script: string): ShellScript {
  const run = `"%folder%${nodeProgram("win32")}" "%folder%${script}" %*`.replaceAll("/", "\\");
  return {
    name: `${name}.cmd`,
    text: ["@echo off", "setlocal DisableDelayedExpansion", ...lines, run, ""].join("\r\n"),
  };
}
