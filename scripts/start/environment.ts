// Which environment variables the local personal service and the program get.
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";

/** Name and key of a model provider are for the service alone: the program's environment reaches the agents' commands. */
const SERVICE_ONLY = /^VELMORA_MODEL_(BASE_URL|API_KEY|IDS|PROTOCOL)$/;

/** True unless the person or the shipped configuration names a personal service elsewhere. */
export function needsLocalService(root: string, env: NodeJS.ProcessEnv): boolean {
  if (env.VELMORA_PERSONAL_API_URL !== undefined) return false;
  const file = join(root, "src/main/personal-config.json");
  return !existsSync(file) || !JSON.parse(readFileSync(file, "utf8")).apiOrigin;
}

export function programEnvironment(env: NodeJS.ProcessEnv, serviceOrigin?: string): NodeJS.ProcessEnv {
  const program = Object.fromEntries(Object.entries(env).filter(([name]) => !SERVICE_ONLY.test(name)));
  if (!serviceOrigin) return program;
  program.VELMORA_PERSONAL_API_URL = serviceOrigin;
  // Both spellings are in use, and a proxy elsewhere cannot reach this machine's loopback.
  const exceptions = env.no_proxy ?? env.NO_PROXY;
  program.NO_PROXY = program.no_proxy = exceptions ? `${exceptions},127.0.0.1` : "127.0.0.1";
  return program;
}
