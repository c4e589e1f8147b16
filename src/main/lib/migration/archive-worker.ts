// The thread in which archives are written and unpacked. It carries out one task at a time for `ArchiveThread`.
import type { Dirent } from "node:fs";
import { lstat, readFile } from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import { parentPort } from "node:worker_threads";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { fsErrorCode } from "../../../host/busy-files.ts";
import { listEntries } from "../storage/folder-trees.ts";
import { isOfRepository } from "./archive-format.ts";
import { extractZipArchive } from "./zip-extraction.ts";
import { ONE_CALL_SIZE } from "./zip-format.ts";
import { StreamingZipWriter } from "./zip-writer.ts";

const SKIPPED_DIR_NAMES = new Set(["node_modules", ".venv", "__pycache__"]);
/** Small files are read at the same time, which is much faster than one after another. */
const READ_AT_ONCE = 32;

let zip: StreamingZipWriter;

const work = {
  unpack: (archive: string, folder: string) => extractZipArchive(archive, folder),
  /** Returns the name of the temporary file. */
  async begin(outputPath: string) {
    zip = new StreamingZipWriter(outputPath);
    return zip.tempPath;
  },
  addText: (name: string, text: string) => zip.addBuffer(name, Buffer.from(text)),
  addFile: (path: string, name: string) => zip.addLocalFile(path, name),
  /** Returns a warning for everything that was left out. */
  async addFolder(folder: string, prefix: string) {
    const warnings: string[] = [];
    await addFolder(folder, prefix, warnings);
    return warnings;
  },
  finish: () => zip.finalize(),
  abort: () => zip.abort(),
};

export type ArchiveWork = typeof work;
export interface ArchiveTask {
  name: keyof ArchiveWork;
  args: unknown[];
}
/** Has the error's code as a member, since errors lose it between threads. */
export type ArchiveReply = { result: unknown } | { message: string; code?: string };

parentPort?.on("message", async ({ name, args }: ArchiveTask) => {
  let reply: ArchiveReply;
  try {
    reply = { result: await (work[name] as (...args: unknown[]) => Promise<unknown>)(...args) };
  } catch (error) {
    reply = { message: errorMessage(error), code: fsErrorCode(error) };
  }
  parentPort?.postMessage(reply);
});

/** If there is no such folder, nothing is added. */
async function addFolder(folder: string, prefix: string, warnings: string[]): Promise<void> {
  let entries: Dirent[];
  try {
    entries = await listEntries(folder);
  } catch (error) {
    warnings.push(`已跳过无法读取的目录: ${folder} (${errorMessage(error)})`);
    return;
  }
  for (const { name } of entries.filter((entry) => entry.isSymbolicLink())) {
    warnings.push(`已跳过符号链接: ${join(folder, name)}`);
  }
  const files = entries.filter((entry) => entry.isFile()).map(({ name }) => join(folder, name));
  const packed = files.filter((path) => !isArchiveItself(path) && !isOfRepository(basename(path)));
  for (let start = 0; start < packed.length; start += READ_AT_ONCE) {
    const batch = packed.slice(start, start + READ_AT_ONCE);
    const small = await Promise.all(batch.map(readSmallFile));
    for (const [index, path] of batch.entries()) {
      await addFile(path, `${prefix}/${basename(path)}`, small[index]).catch((error) => {
        zip.assertWritable();
        warnings.push(`已跳过无法读取的文件: ${path} (${errorMessage(error)})`);
      });
    }
  }
  for (const { name } of entries.filter((entry) => entry.isDirectory())) {
    if (isOfRepository(name)) warnings.push(`已跳过 Git 仓库记录: ${join(folder, name)}`);
    else if (SKIPPED_DIR_NAMES.has(name)) warnings.push(`已跳过依赖目录: ${join(folder, name)}`);
    else await addFolder(join(folder, name), `${prefix}/${name}`, warnings);
  }
}

interface ReadFile {
  data: Buffer;
  mtime: Date;
}

function addFile(path: string, name: string, read?: ReadFile): Promise<void> {
  return read ? zip.addBuffer(name, read.data, read.mtime) : zip.addLocalFile(path, name);
}

/** Undefined if the file is large or can't be read. The archive then reads it in pieces, and reports the error. */
async function readSmallFile(path: string): Promise<ReadFile | undefined> {
  try {
    const { size, mtime } = await lstat(path);
    return size <= ONE_CALL_SIZE ? { data: await readFile(path), mtime } : undefined;
  } catch {
    return undefined;
  }
}

/**
 * True if the person saves the backup in a folder that is part of it. Only the name is compared, since it is unique and
 * there may be several paths to the file.
 */
function isArchiveItself(path: string): boolean {
  return basename(path) === basename(zip.tempPath) || path === resolve(zip.outputPath);
}
