// How the system's own tools are asked about a file. Tests bring recorded answers, so that every system's way can be tried anywhere.
import { execFile } from "node:child_process";
import { smartDecode } from "../environment/run-command.ts";

interface AskOptions {
  timeoutMs?: number;
  stdin?: string;
  /** Beside the program's own variables. */
  env?: Record<string, string>;
}

export interface AskedSystem {
  platform: NodeJS.Platform;
  homeFolder: string;
  env: NodeJS.ProcessEnv;
  /** Never fails. The status is null when the tool is missing, or was ended. */
  run(program: string, args: string[], options?: AskOptions): Promise<{ status: number | null; stdout: string }>;
}

export interface FoundApp {
  name: string;
  appPath: string;
  /** A PNG, or nothing. */
  readIcon(): Promise<Buffer | undefined>;
}

export const runCmd: AskedSystem["run"] = (program, args, { timeoutMs = 4000, stdin, env } = {}) =>
  new Promise((resolve) => {
    const options = { timeout: timeoutMs, killSignal: "SIGKILL", encoding: "buffer", windowsHide: true } as const;
    const child = execFile(program, args, { ...options, env: { ...process.env, ...env } }, (error, stdout) => {
      const status = error ? error.code : 0;
      resolve({ status: typeof status === "number" ? status : null, stdout: smartDecode(stdout) });
    });
    // A tool that ends without reading says so by its status.
    child.stdin?.on("error", () => {}).end(stdin);
  });

/** What a tool printed, if it worked. */
export async function ask(system: AskedSystem, ...command: Parameters<AskedSystem["run"]>): Promise<string> {
  const { status, stdout } = await system.run(...command);
  return status === 0 ? stdout.trim() : "";
}
