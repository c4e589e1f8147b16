// Finds the tools for agents on the machine, at start and when a page asks for it.
import type { RuntimeStatus, ShellEnvironmentStatus } from "@velmora/shared/types/environment.ts";
import { type Machine, thisMachine } from "./machine.ts";
import { loadShellEnv } from "./shell-environment.ts";
import { detectBunRuntime, detectGitRuntime, detectNodeRuntime } from "./tool-detection.ts";
import { selectWindowsShell } from "./windows-shell-selection.ts";
import { detectGitBash, detectWsl } from "./windows-shells.ts";

let status: RuntimeStatus | undefined;

/** Undefined until the first search has ended, and during later ones. */
export function getRuntimeStatus(): RuntimeStatus | undefined {
  return status;
}

export async function reinitializeRuntime(machine?: Machine): Promise<RuntimeStatus> {
  status = undefined;
  return initializeRuntime(machine);
}

export async function initializeRuntime(machine = thisMachine()): Promise<RuntimeStatus> {
  console.log("[运行时初始化] 开始初始化运行时环境...");
  const started = performance.now();
  // Done first, since the tools are searched with this path.
  const { success: envLoaded } = await loadShellEnv(machine);
  const [node, bun, git, shell] = await Promise.all([
    detectNodeRuntime(machine),
    detectBunRuntime(machine),
    detectGitRuntime(machine),
    machine.platform === "win32" ? detectShells(machine) : undefined,
  ]);
  status = { node, bun, git, ...(shell && { shell }), envLoaded, initializedAt: Date.now() };
  console.log(`[运行时初始化] 初始化完成，耗时 ${Math.round(performance.now() - started)} ms`);
  const versions = Object.entries({ node, bun, git }).map(([name, tool]) => [name, tool.version]);
  console.log("[运行时初始化] 状态:", JSON.stringify(Object.fromEntries(versions)));
  return status;
}

async function detectShells(machine: Machine): Promise<ShellEnvironmentStatus> {
  const [gitBash, wsl] = await Promise.all([detectGitBash(machine), detectWsl(machine)]);
  const recommended = selectWindowsShell({ gitBash, wsl }) ?? null;
  console.log("[运行时初始化] Shell 环境检测完成:", recommended);
  return { gitBash, wsl, recommended };
}
