// Runs the system's own tools to get information about a file. Tests pass in recorded answers, so that the code for
// each system can be tested on any other.
import { execFile } from "node:child_process";
import { smartDecode } from "../environment/run-command.ts";

interface AskOptions {
  timeoutMs?: number;
  stdin?: string;
  /** Added to the program's own variables. */
  env?: Record<string, string>;
}

export interface AskedSystem {
  platform: NodeJS.Platform;
  homeFolder: string;
  env: NodeJS.ProcessEnv;
  /** Never fails. The status is null if the tool is missing or was killed. */
  run(program: string, args: string[], options?: AskOptions): Promise<{ status: number | null; stdout: string }>;
}

export interface FoundApp {
  name: string;
  appPath: string;
  /** A PNG. Undefined if there is none. */
  readIcon(): Promise<Buffer | undefined>;
}

export const runCmd: AskedSystem["run"] = (program, args, { timeoutMs = 4000, stdin, env } = {}) =>
  new Promise((resolve) => {
    const options = { timeout: timeoutMs, killSignal: "SIGKILL", encoding: "buffer", windowsHide: true } as const;
    const child = execFile(program, args, { ...options, env: { ...process.env, ...env } }, (error, stdout) => {
      const status = error ? error.code : 0;
      resolve({ status: typeof status === "number" ? status : null, stdout: smartDecode(stdout) });
    });
    // Errors of the input are ignored, since the tool's exit code tells whether it has worked.
    child.stdin?.on("error", () => {}).end(stdin);
  });

/** Returns the tool's output. Empty if it has failed. */
export async function ask(system: AskedSystem, ...command: Parameters<AskedSystem["run"]>): Promise<string> {
  const { status, stdout } = await system.run(...command);
  return status === 0 ? stdout.trim() : "";
}
