// `npx` and its like first look into the folder in which they are started: for the package, for the address of the registry,
// and even for `node`. A project's files may be a stranger's, so these programs start in an empty folder, and only the server
// that they find goes on to the project's.
import { writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { getMcpStartDir } from "../storage/config-paths.ts";
import type { McpServerRuntimeConfig } from "./mcp-config.ts";

const RUNNER = /^(?:npx|bunx|pnpx|npm (?:exec|x)|(?:pnpm|yarn) dlx|bun x) /i;
/** The options behind which a value stands. */
const WITH_VALUE = /^(?:-[pcw]|--(?:package|call|workspace|registry|cache))$/;
const OWN_PROGRAM = /^(?:--package=)?(?:file:)?\.{1,2}(?:[\\/]|$)/;

type Start = Required<Pick<McpServerRuntimeConfig, "command" | "args" | "env">> & { cwd?: string };

/** Where the program starts, and with which variables. */
export function awayFromProject(start: Start): Start {
  // Without a folder of its own, the server would start where the program was started, which may be a project, too.
  const { command, args, env, cwd = process.cwd() } = start;
  if (!takesPackage(command, args)) return start;
  const folder = getMcpStartDir();
  // Else npm looks for the project in the folders above.
  writeFileSync(join(folder, "package.json"), "{}");
  const hook = JSON.stringify(join(import.meta.dirname, "server-folder.cjs"));
  const options = env.NODE_OPTIONS ?? "";
  return {
    ...start,
    cwd: folder,
    env: {
      ...env,
      NODE_OPTIONS: `${options} --require ${hook}`.trim(),
      VELMORA_SERVER_FOLDER: cwd,
      VELMORA_SERVER_OPTIONS: options,
    },
  };
}

/** False for `npx ./server`, with which the person means the project's own. */
function takesPackage(command: string, args: readonly string[]): boolean {
  const name = basename(command.replaceAll("\\", "/")).replace(/\.(?:exe|cmd)$/i, "");
  const words = /^cmd$/i.test(name) && /^\/c$/i.test(args[0] ?? "") ? args.slice(1) : [name, ...args];
  const [runner] = RUNNER.exec(`${words.join(" ")} `) ?? [];
  if (!runner) return false;
  const rest = words.slice(runner.trim().split(" ").length);
  const at = rest.findIndex((word, index) => !word.startsWith("-") && !WITH_VALUE.test(rest[index - 1] ?? ""));
  return !rest.slice(0, at + 1).some((word) => OWN_PROGRAM.test(word));
}
