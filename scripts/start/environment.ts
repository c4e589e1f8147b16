// Which environment variables the local personal service and the program get.
import { existsSync, readFileSync } from "node:fs";
import { delimiter, join } from "node:path";

/** Name and key of a model provider are for the service alone: the program's environment reaches the agents' commands. */
const SERVICE_ONLY = /^VELMORA_MODEL_(BASE_URL|API_KEY|IDS|PROTOCOL)$/;

/** What npm adds for its scripts: the project's programs on the path, and its settings. Agents work in other projects. */
const NPM_VARIABLE = /^(npm_(?!config_registry$).*|INIT_CWD|NODE)$/;
const NPM_FOLDER = /[\\/](node_modules[\\/]\.bin|node-gyp-bin)$/;

/** True unless the person or the shipped configuration names a personal service elsewhere. */
export function needsLocalService(root: string, env: NodeJS.ProcessEnv): boolean {
  if (env.VELMORA_PERSONAL_API_URL !== undefined) return false;
  const file = join(root, "src/main/personal-config.json");
  return !existsSync(file) || !JSON.parse(readFileSync(file, "utf8")).apiOrigin;
}

export function programEnvironment(env: NodeJS.ProcessEnv, platform = process.platform): NodeJS.ProcessEnv {
  const kept = Object.entries(env).filter(([name]) => !SERVICE_ONLY.test(name) && !NPM_VARIABLE.test(name));
  const program: NodeJS.ProcessEnv = Object.fromEntries(kept);
  const path = Object.keys(program).find((name) => name.toUpperCase() === "PATH");
  if (path) {
    const folders = program[path]!.split(delimiter).filter((folder) => !NPM_FOLDER.test(folder));
    program[path] = folders.join(delimiter);
  }
  // Else Windows would take "git" from the folder in which it is started, which may be a stranger's project. The commands of
  // agents don't get this (`builtin-tools.ts`).
  if (platform === "win32") program.NoDefaultCurrentDirectoryInExePath = "1";
  return program;
}

/** What leads the program to the local personal service. */
export function serviceEnvironment(
  env: NodeJS.ProcessEnv,
  origin: string,
  phoneOrigin?: string,
): Record<string, string> {
  // Both spellings are in use, and a proxy elsewhere cannot reach this machine's loopback.
  const exceptions = [env.no_proxy ?? env.NO_PROXY, "127.0.0.1", "localhost"].filter(Boolean).join(",");
  // The person names the address of a proxy, through which a real phone reaches the phone's port.
  const remote = env.VELMORA_REMOTE_ORIGIN || phoneOrigin;
  return {
    VELMORA_PERSONAL_API_URL: origin,
    ...(remote && { VELMORA_REMOTE_ORIGIN: remote }),
    NO_PROXY: exceptions,
    no_proxy: exceptions,
  };
}
