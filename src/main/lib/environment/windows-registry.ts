// Reads values that installers have written to the Windows registry.
import type { Machine } from "./machine.ts";
import { askProgram } from "./run-command.ts";

const LIMIT_MS = 5000;

/** Returns the value as it is stored, with the names of variables. Undefined if there is none. */
export async function readRegistryValue(machine: Machine, key: string, name: string): Promise<string | undefined> {
  try {
    const stdout = await askProgram(machine, "reg.exe", ["query", key, "/v", name], LIMIT_MS);
    const value = new RegExp(`^\\s*${name}\\s+REG_\\w+\\s+(.*)$`, "im").exec(stdout)?.[1];
    return value?.trim() || undefined;
  } catch {
    return undefined;
  }
}

export const getGitForWindowsInstallPath = (machine: Machine) => readInstallPath(machine, "GitForWindows");
export const getNodeInstallPathFromRegistry = (machine: Machine) => readInstallPath(machine, "Node.js");

async function readInstallPath(machine: Machine, product: string): Promise<string | undefined> {
  if (machine.platform !== "win32") return undefined;
  const read = (root: string) => readRegistryValue(machine, `${root}\\SOFTWARE\\${product}`, "InstallPath");
  return (await read("HKLM")) ?? (await read("HKCU"));
}
