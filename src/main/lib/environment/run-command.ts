// Runs other programs on the machine to get information. No window is shown, and an error of a pipe doesn't end the
// core.
import { type ChildProcess, execFile } from "node:child_process";

export interface CommandOptions {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  /** After this time, the program is ended. */
  timeout?: number;
  killSignal?: NodeJS.Signals;
}

export interface CommandOutput<Content = string> {
  stdout: Content;
  stderr: Content;
}

/** Fails unless the exit code is 0. */
export function execFileAsync(
  program: string,
  args: readonly string[],
  options: CommandOptions & { encoding: "buffer" },
): Promise<CommandOutput<Buffer>>;
export function execFileAsync(
  program: string,
  args?: readonly string[],
  options?: CommandOptions,
): Promise<CommandOutput>;
export function execFileAsync(
  program: string,
  args: readonly string[] = [],
  options: CommandOptions & { encoding?: "buffer" } = {},
): Promise<CommandOutput<string | Buffer>> {
  return new Promise((resolve, reject) => {
    const settings = { encoding: "utf8" as const, ...options, windowsHide: true };
    const child = execFile(program, [...args], settings, (error, stdout, stderr) => {
      if (error) reject(error);
      else resolve({ stdout, stderr });
    });
    guardChildStdio(child, reject);
  });
}

/** Errors of the pipes end the child process and are passed to `onError`. */
function guardChildStdio(child: ChildProcess, onError: (error: Error) => void): void {
  for (const stream of child.stdio) {
    stream?.on("error", (error) => {
      child.kill();
      onError(error);
    });
  }
}

/** Returns the output, which may contain Chinese names. Fails like `run`. */
export async function askProgram(
  { run }: { run: typeof execFileAsync },
  program: string,
  args: readonly string[],
  timeout: number,
): Promise<string> {
  const { stdout } = await run(program, args, { timeout, encoding: "buffer" });
  return smartDecode(stdout);
}

/** Windows may use one of three encodings, depending on its version and settings. */
export function smartDecode(bytes: Buffer): string {
  const hasMark = bytes.length > 2 && bytes[0] === 0xff && bytes[1] === 0xfe;
  const isWide = hasMark || (bytes.length > 4 && bytes[1] === 0 && bytes[3] === 0);
  for (const encoding of [...(isWide ? ["utf-16le"] : []), "utf-8", "gbk"]) {
    const text = new TextDecoder(encoding).decode(bytes);
    if (text && !text.includes("\uFFFD")) return text;
  }
  return new TextDecoder("utf-16le").decode(bytes);
}
