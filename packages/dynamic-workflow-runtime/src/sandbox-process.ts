// Starts the process in which a script runs. A model writes the script and nobody approves it, so the walls are here.
import { type ChildProcessWithoutNullStreams, spawn } from "node:child_process";

const WALLS = [
  // A script can get hold of some objects outside of its context, such as the error of an `import()`. These two options
  // make them useless for it, and don't affect the context itself.
  "--disallow-code-generation-from-strings",
  "--frozen-intrinsics",
  // An additional protection: Node.js refuses access to files and programs, but not to the network.
  "--permission",
  "--no-warnings",
];

/** Memory for everything but the script's objects: the process itself, the stacks of its threads, and typed arrays. */
const MB_BESIDE_HEAP = 1024;

export function startSandbox(entryPath: string, cwd: string, heapMb: number): ChildProcessWithoutNullStreams {
  const isWindows = process.platform === "win32";
  const env = isWindows ? { SystemRoot: process.env.SystemRoot } : {};
  const command = [process.execPath, `--max-old-space-size=${heapMb}`, ...WALLS, entryPath];
  // The heap's limit leaves out typed arrays. That of the system covers all; only Linux has one that works.
  const limit = `unset PWD; ulimit -d ${(heapMb + MB_BESIDE_HEAP) * 1024}; exec "$0" "$@"`;
  const [program, ...args] = process.platform === "linux" ? ["/bin/sh", "-c", limit, ...command] : command;
  const child = spawn(program!, args, { cwd, env, windowsHide: true });
  // On Windows, the system ends child processes together with their parent.
  if (!isWindows && child.pid !== undefined) endWithThisProcess(child);
  return child;
}

/** A script in an endless loop never notices that its input has closed. A shell does, even when we were killed. */
function endWithThisProcess(child: ChildProcessWithoutNullStreams): void {
  const guard = spawn("/bin/sh", ["-c", 'read -r _; kill -9 "$0"', String(child.pid)], {
    env: {},
    stdio: ["pipe", "ignore", "ignore"],
  });
  guard.on("error", (error) => console.warn("[Workflow] 沙箱守护进程未能启动:", error));
  child.once("exit", () => guard.kill("SIGKILL"));
}
