// Reading what a command works on, and writing its result without harming the user's files.
import { existsSync, mkdirSync, readFileSync, readSync } from "node:fs";
import { dirname, resolve } from "node:path";
import { decodeText, isBinary } from "../../../../src/main/lib/files/plain-text.ts";
import { rewriteFile } from "../../../../src/main/lib/storage/replace-file.ts";
import { Problem } from "./commands.ts";

/** A path as it was given. On Windows the agent's shell writes drives its own way: "/c/…", or "/mnt/c/…" inside Linux. */
export function toPath(given: string, platform = process.platform): string {
  if (platform !== "win32") return given;
  return given.replace(/^\/(?:mnt\/)?([a-z])(?=\/|$)\/?/i, (_, drive: string) => `${drive.toUpperCase()}:\\`);
}

export function readBytes(file: string): Uint8Array<ArrayBuffer> {
  return new Uint8Array(readFileSync(toPath(file)));
}

/** A text file, or with "-" what the shell hands over. Anything else would become pages of rubbish. */
export function readText(file: string): string {
  const bytes = file === "-" ? readInput() : readFileSync(toPath(file));
  if (isBinary(bytes) || RTF.equals(bytes.subarray(0, RTF.length))) {
    throw new Problem(
      `${file === "-" ? "传入的内容" : file} 不是文本文件，没有读取。要把 Word、Excel、PPT 原样转成 PDF，照 pdf 技能的“把 Office 文件转成 PDF”做；要用其中的内容，先用对应技能的 read 读出来，再写草稿。`,
    );
  }
  return decodeText(bytes);
}

/** What the shell hands over, also from a program that is still at work. */
function readInput(): Buffer {
  const parts: Buffer[] = [];
  const clock = new Int32Array(new SharedArrayBuffer(4));
  for (;;) {
    const part = Buffer.alloc(65_536);
    try {
      const length = readSync(0, part);
      if (length === 0) return Buffer.concat(parts);
      parts.push(part.subarray(0, length));
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      // Windows ends a pipe with an error.
      if (code === "EOF") return Buffer.concat(parts);
      if (code !== "EAGAIN") throw error;
      Atomics.wait(clock, 0, 0, 20);
    }
  }
}

const RTF = Buffer.from("{\\rtf");

/**
 * Whole or not at all, and never over a file that is there, unless told to. Such a file keeps its owner, its rights and its
 * links.
 */
export async function writeResult(file: string, content: Uint8Array | string, overwrite = false): Promise<void> {
  const target = resolve(toPath(file));
  assertFree(file, overwrite);
  mkdirSync(dirname(target), { recursive: true });
  try {
    // A command may write hundreds of pages or pictures, and would wait for the disk each time.
    await rewriteFile(target, content, { flush: false });
  } catch (error) {
    throw Object.assign(error as Error, { path: file });
  }
}

/** Also called before long work, so that the work isn't done for nothing. */
export function assertFree(file: string, overwrite = false): void {
  if (overwrite || !existsSync(toPath(file))) return;
  throw new Problem(`${file} 已存在，没有改动它。换一个输出文件名；确认要覆盖时加 --overwrite。`);
}

/** A text that lies in the skill's folder. The script that runs lies in its "scripts". */
export function readSkillFile(name: string): string {
  return readFileSync(resolve(process.argv[1]!, "../..", name), "utf8");
}
