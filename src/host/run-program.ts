// Runs a program of the system and waits for its end. Services get this function as an argument, so that tests can
// replace it.
import { execFile } from "node:child_process";

export interface ProgramResult {
  code: number;
  output: string;
  /** Only if the program has failed. */
  errorOutput?: string;
}

/** Arguments are passed one by one, without a shell. Fails if the program can't be started or takes too long. */
export type RunProgram = (
  program: string,
  args: string[],
  options?: {
    env?: Record<string, string>;
    timeoutMs?: number;
    signal?: AbortSignal;
    /**
     * Only on Windows: the arguments are already a single command line, for programs that parse it in their own way.
     */
    verbatim?: boolean;
  },
) => Promise<ProgramResult>;

export const runProgram: RunProgram = (program, args, { env, timeoutMs, signal, verbatim } = {}) =>
  new Promise((resolve, reject) => {
    execFile(
      program,
      args,
      {
        env: { ...process.env, ...env },
        windowsHide: true,
        timeout: timeoutMs,
        signal,
        windowsVerbatimArguments: verbatim,
      },
      (error, stdout, stderr) => {
        if (error && typeof error.code !== "number") reject(error);
        else
          resolve({ code: Number(error?.code ?? 0), output: stdout, ...(error && stderr && { errorOutput: stderr }) });
      },
    );
  });
