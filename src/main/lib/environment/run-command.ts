// Runs programs of the person's machine to ask them something. No window shows up, and no failure of a pipe ends the core.
import { type ChildProcess, execFile } from "node:child_process";

export interface CommandOptions {
  cwd?: string;
  env?: NodeJS.ProcessEnv;
  /** The program is ended when it takes longer. */
  timeout?: number;
  killSignal?: NodeJS.Signals;
}

export interface CommandOutput<Content = string> {
  stdout: Content;
  stderr: Content;
}

/** Fails unless the program ends with code 0. */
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

/** A broken pipe ends the child, and `onError` hears of it. */
function guardChildStdio(child: ChildProcess, onError: (error: Error) => void): void {
  for (const stream of child.stdio) {
    stream?.on("error", (error) => {
      child.kill();
      onError(error);
    });
  }
}

/** What a program prints, whose names may be Chinese. Fails as `run` does. */
export async function askProgram(
  { run }: { run: typeof execFileAsync },
  program: string,
  args: readonly string[],
  timeout: number,
): Promise<string> {
  const { stdout } = await run(program, args, { timeout, encoding: "buffer" });
  return smartDecode(stdout);
}

/** Depending on its version and settings, Windows answers in one of three encodings. */
export function smartDecode(bytes: Buffer): string {
  const hasMark = bytes.length > 2 && bytes[0] === 0xff && bytes[1] === 0xfe;
  const isWide = hasMark || (bytes.length > 4 && bytes[1] === 0 && bytes[3] === 0);
  for (const encoding of [...(isWide ? ["utf-16le"] : []), "utf-8", "gbk"]) {
    const text = new TextDecoder(encoding).decode(bytes);
    if (text && !text.includes("\uFFFD")) return text;
  }
  return new TextDecoder("utf-16le").decode(bytes);
}
