// Runs a program of the operating system to its end. Services take this as an argument, so that tests can play each system.
import { execFile } from "node:child_process";

export interface ProgramResult {
  code: number;
  output: string;
  /** Of a program that has failed. */
  errorOutput?: string;
}

/** Arguments are handed over one by one and never pass through a shell. Fails when the program cannot be started, or takes too long. */
export type RunProgram = (
  program: string,
  args: string[],
  options?: {
    env?: Record<string, string>;
    timeoutMs?: number;
    signal?: AbortSignal;
    /** On Windows: the arguments are one command line already, for a program that reads it by rules of its own. */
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
