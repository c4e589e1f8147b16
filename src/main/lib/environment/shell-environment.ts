// A program that is started from the desktop doesn't get the variables that the person has in a terminal. So an
// installed Velmora imports them: on macOS from the login shell, on Windows only the search path, from the registry.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { joinPath, type Machine, thisMachine } from "./machine.ts";
import { readRegistryValue } from "./windows-registry.ts";

const MARKER = "__VELMORA_ENV_START__";
const SHELL_LIMIT_MS = 10_000;

/** Variables that belong to the shell itself, or that control this program or its development. */
const NOT_IMPORTED =
  /^(?:SHLVL|PWD|OLDPWD|_|TERM_PROGRAM|TERM_PROGRAM_VERSION|TERM_SESSION_ID|NODE_OPTIONS|(?:BUN_|VITE_|VELMORA_|npm_).*)$/;

const FALLBACK_FOLDERS = ["/opt/homebrew/bin", "/opt/homebrew/sbin", "/usr/local/bin", "/usr/local/sbin"];
const FALLBACK_FOLDERS_AT_HOME = [".local/bin", ".bun/bin", ".cargo/bin"];

export interface EnvLoadResult {
  /** False only if variables could not be imported. */
  success: boolean;
  /** The number of new variables or folders. */
  loadedCount: number;
  error: string | null;
}

/** Only adds what is missing, so it may be called again. Never fails. */
export async function loadShellEnv(machine = thisMachine()): Promise<EnvLoadResult> {
  if (machine.packaged && machine.platform === "win32") return loadWindowsEnv(machine);
  if (machine.packaged && machine.platform === "darwin") return loadLoginShellEnv(machine);
  return { success: true, loadedCount: 0, error: null };
}

// --- macOS -----------------------------------------------------------------------------------------------------------

async function loadLoginShellEnv(machine: Machine): Promise<EnvLoadResult> {
  const shell = machine.env.SHELL || "/bin/zsh";
  console.log(`[Shell 环境] 正在从 ${shell} 加载环境变量...`);
  try {
    const loadedCount = mergeVariables(parseEnvOutput(await captureEnvironment(shell, machine)), machine.env);
    console.log(`[Shell 环境] 成功加载 ${loadedCount} 个环境变量`);
    return { success: true, loadedCount, error: null };
  } catch (error) {
    const message = errorMessage(error);
    console.warn(`[Shell 环境] 加载失败: ${message}`);
    console.log("[Shell 环境] 应用 fallback 路径...");
    const atHome = FALLBACK_FOLDERS_AT_HOME.map((folder) => joinPath(machine, machine.homeFolder, folder));
    machine.env.PATH = joinFolders([...FALLBACK_FOLDERS, ...atHome], machine.env.PATH || "/usr/bin:/bin");
    return { success: false, loadedCount: 0, error: message };
  }
}

/** Prints a marker before the variables, since start-up files may print something as well. */
async function captureEnvironment(shell: string, { env, run }: Machine): Promise<string> {
  const { stdout } = await run(shell, ["-l", "-i", "-c", `echo ${MARKER} && env`], {
    timeout: SHELL_LIMIT_MS,
    // Interactive shells ignore the usual signal.
    killSignal: "SIGKILL",
    env: {
      HOME: env.HOME,
      USER: env.USER,
      SHELL: shell,
      TERM: "xterm-256color",
      APPLE_SUPPRESS_DEVELOPER_TOOL_POPUP: "1",
      GIT_TERMINAL_PROMPT: "0",
    },
  });
  const start = stdout.indexOf(MARKER);
  if (start < 0) throw new Error("无法找到环境变量输出标记");
  return stdout.slice(start + MARKER.length);
}

export function parseEnvOutput(text: string): Map<string, string> {
  const variables = text.split("\n").flatMap((line): [string, string][] => {
    const end = line.indexOf("=");
    const name = line.slice(0, end);
    return end > 0 && !NOT_IMPORTED.test(name) ? [[name, line.slice(end + 1)]] : [];
  });
  return new Map(variables);
}

/** Existing variables stay. In the search path, the shell's folders come first. */
function mergeVariables(variables: ReadonlyMap<string, string>, env: NodeJS.ProcessEnv): number {
  const missing = [...variables].filter(([name]) => !env[name]);
  for (const [name, value] of missing) env[name] = value;
  const path = variables.get("PATH");
  if (path !== undefined) env.PATH = joinFolders(path.split(":"), env.PATH ?? "");
  return missing.length;
}

function joinFolders(first: readonly string[], path: string): string {
  return [...new Set([...first, ...path.split(":")])].filter(Boolean).join(":");
}

// --- Windows ---------------------------------------------------------------------------------------------------------

const MACHINE_KEY = "HKLM\\SYSTEM\\CurrentControlSet\\Control\\Session Manager\\Environment";

async function loadWindowsEnv(machine: Machine): Promise<EnvLoadResult> {
  console.log("[Windows 环境] 正在从注册表加载 PATH...");
  try {
    const [system, user] = await Promise.all([
      readRegistryValue(machine, MACHINE_KEY, "Path"),
      readRegistryValue(machine, "HKCU\\Environment", "Path"),
    ]);
    const portableGit = joinPath(machine, machine.runtimeFolder, "portable-git", "cmd");
    const hasPortableGit = machine.exists(joinPath(machine, portableGit, "git.exe"));
    const sources = [
      ["系统 PATH", system],
      ["用户 PATH", user],
      ["内置 Git", hasPortableGit ? portableGit : undefined],
    ] as const;
    let loadedCount = 0;
    for (const [name, path] of sources) {
      const added = mergeRegistryPath(path ?? "", machine);
      if (path) console.log(`[Windows 环境] ${name}: 新增 ${added} 项`);
      loadedCount += added;
    }
    console.log(`[Windows 环境] 共新增 ${loadedCount} 项`);
    return { success: true, loadedCount, error: null };
  } catch (error) {
    const message = errorMessage(error);
    console.warn(`[Windows 环境] 加载失败: ${message}`);
    return { success: false, loadedCount: 0, error: message };
  }
}

/** Adds new folders in front if they exist. */
function mergeRegistryPath(path: string, { env, exists }: Machine): number {
  const current = (env.PATH ?? "").split(";").filter(Boolean);
  const fold = (folder: string) => folder.replace(/[/\\]+$/, "").toLowerCase();
  const known = new Set(current.map(fold));
  const added: string[] = [];
  for (const written of path.split(";").filter(Boolean)) {
    const folder = expandEnvVars(written, env);
    if (known.has(fold(folder)) || !exists(folder)) continue;
    known.add(fold(folder));
    added.push(folder);
  }
  if (added.length > 0) env.PATH = [...added, ...current].join(";");
  return added.length;
}

function expandEnvVars(text: string, env: NodeJS.ProcessEnv): string {
  return text.replace(/%([^%]+)%/g, (reference, name) => env[name] || reference);
}
