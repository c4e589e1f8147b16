// Unpacks a ZIP archive from an unknown source. All names, methods and sizes are checked before the first file is
// written. Nothing is written outside the target folder, and files whose size or checksum is wrong don't stay. It runs in a
// thread of its own and mostly without promises, which would take longer than the small files themselves.
import { lstatSync, mkdirSync, utimesSync, writeFileSync } from "node:fs";
import { open, writeFile } from "node:fs/promises";
import { dirname, resolve } from "node:path";
import { pipeline } from "node:stream/promises";
import { crc32, createInflateRaw, inflateRawSync } from "node:zlib";
import { fsErrorCode } from "../../../host/busy-files.ts";
import { isWindowsName } from "../storage/folder-name.ts";
import { writeWhole } from "../storage/folder-trees.ts";
import { isPathWithinRoot } from "../storage/real-path.ts";
import { isOfRepository } from "./archive-format.ts";
import { readCentralDirectoryEntries, readExactly, type ZipEntry } from "./zip-directory.ts";
import {
  chunkSizeFor,
  FLAG_ENCRYPTED,
  LFH_SIGNATURE,
  METHOD_DEFLATE,
  METHOD_STORE,
  ONE_CALL_SIZE,
  STREAM_CHUNK_SIZE,
  toSafeNumber,
} from "./zip-format.ts";

const LOCAL_HEADER_SIZE = 30;
const PRIVATE_FOLDER = 0o700;
const TOO_LARGE = "迁移文件条目解压输出超出声明大小，已拒绝导入";

/** In bytes, and a Chinese character takes three. Windows and macOS count characters, so they have longer names. */
const MAX_LINUX_NAME_LENGTH = 255;

function isCreatableEntryPath(entryName: string, platform: NodeJS.Platform): boolean {
  return entryName.split("/").every((name) => {
    if (platform === "linux") return Buffer.byteLength(name) <= MAX_LINUX_NAME_LENGTH;
    return platform !== "win32" || isWindowsName(name);
  });
}

/** Returns the names that are left out: those that aren't possible on this system, and Git repositories. If it fails, the caller must remove the target folder. */
export async function extractZipArchive(
  filePath: string,
  targetDir: string,
  platform = process.platform,
): Promise<string[]> {
  const target = resolve(targetDir);
  await using file = await open(filePath, "r");
  const fileSize = toSafeNumber((await file.stat({ bigint: true })).size, "迁移文件大小");
  const { entries, directoryOffset } = readCentralDirectoryEntries(file.fd, fileSize);
  checkEntries(entries, target, platform);

  const ensureSafeDirectory = openTarget(target);
  const leftOut: string[] = [];
  for (const entry of entries) {
    const { entryName: name, isDirectory } = entry;
    if (isDirectory) continue;
    if (!isCreatableEntryPath(name, platform) || isOfRepository(name)) {
      leftOut.push(name);
      continue;
    }
    const dataOffset = locateData(file.fd, entry, directoryOffset);
    const destination = resolve(target, name);
    ensureSafeDirectory(dirname(destination));
    if (!isSmall(entry) || !writeNewFile(destination, readWhole(file.fd, entry, dataOffset))) {
      if (isLink(destination)) throw refusal("迁移目标文件是符号链接，已拒绝覆盖", destination);
      await writeWhole(destination, (temporary) => writeEntry(readData(file.fd, entry, dataOffset), entry, temporary));
    }
    // Or a message would say that its attachments were changed after it was sent. A backup from a time zone further east
    // has times that are still to come, and such a file would seem to be changed by each run until then.
    if (entry.modifiedAt < new Date()) utimesSync(destination, entry.modifiedAt, entry.modifiedAt);
  }
  return leftOut;
}

/** Returns false if there is something with this name, such as a file whose name differs only in its capital letters. */
function writeNewFile(path: string, content: Buffer): boolean {
  try {
    writeFileSync(path, content, { flag: "wx" });
    return true;
  } catch (error) {
    if (fsErrorCode(error) === "EEXIST") return false;
    throw error;
  }
}

const isLink = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink() === true;
const isSmall = ({ compressedSize, uncompressedSize }: ZipEntry) =>
  Math.max(compressedSize, uncompressedSize) <= ONE_CALL_SIZE;
const refusal = (reason: string, name: string) => new Error(`${reason}: ${name}`);

function checkEntries(entries: readonly ZipEntry[], target: string, platform: NodeJS.Platform): void {
  const seen = new Set<string>();
  for (const entry of entries) {
    const { entryName: name, compressionMethod: method } = entry;
    assertSafeEntryPath(name, target);
    if (entry.generalPurposeBitFlag & FLAG_ENCRYPTED) throw refusal("暂不支持加密的迁移文件条目", name);
    if (entry.isDirectory) continue;
    if (method !== METHOD_STORE && method !== METHOD_DEFLATE) throw refusal(`不支持的压缩方式 (${method})`, name);
    if (method !== METHOD_STORE && entry.uncompressedSize === 0 && entry.compressedSize > 0) {
      throw refusal("迁移文件条目大小异常，已拒绝导入", name);
    }
    const key = platform === "win32" ? name.toLowerCase() : name;
    if (seen.has(key)) throw refusal("迁移文件包含重复条目，已拒绝导入", name);
    seen.add(key);
  }
}

function assertSafeEntryPath(name: string, target: string): void {
  if (name.includes("\0") || /^(?:\/|[a-z]:)/i.test(name) || !isPathWithinRoot(resolve(target, name), target)) {
    throw refusal("迁移文件包含非法路径，已拒绝解压", name);
  }
}

/** Creates the target folder. Returns a function that creates folders in it and never follows links. */
function openTarget(target: string): (folder: string) => void {
  if (isLink(target)) throw refusal("迁移目标目录包含符号链接，已拒绝解压", target);
  mkdirSync(target, { recursive: true, mode: PRIVATE_FOLDER });
  const verified = new Set([target]);
  return function ensureSafeDirectory(folder) {
    if (verified.has(folder)) return;
    if (!isPathWithinRoot(folder, target)) throw refusal("迁移文件目标目录非法", folder);
    ensureSafeDirectory(dirname(folder));
    try {
      mkdirSync(folder);
    } catch (error) {
      if (fsErrorCode(error) !== "EEXIST") throw error;
    }
    if (!lstatSync(folder).isDirectory()) throw refusal("迁移目标路径存在符号链接或非目录冲突，已拒绝解压", folder);
    verified.add(folder);
  };
}

/** The position of the entry's data. Fails if its local header and the directory don't match. */
function locateData(fd: number, entry: ZipEntry, directoryOffset: number): number {
  const { entryName: name, localHeaderOffset } = entry;
  const nameOffset = localHeaderOffset + LOCAL_HEADER_SIZE;
  if (nameOffset > directoryOffset) throw refusal("迁移文件条目头部越界", name);
  // Reads as many bytes as the expected name needs. The directory comes later and contains the name as well, so the
  // file is long enough.
  const header = readExactly(fd, localHeaderOffset, LOCAL_HEADER_SIZE + entry.rawNameBuf.length);
  if (header.readUInt32LE(0) !== LFH_SIGNATURE) throw refusal("迁移文件条目头部签名损坏", name);
  if (header.readUInt16LE(8) !== entry.compressionMethod || header.readUInt16LE(6) & FLAG_ENCRYPTED) {
    throw refusal("迁移文件条目头与中央目录不一致", name);
  }
  const nameLength = header.readUInt16LE(26);
  if (nameOffset + nameLength > directoryOffset) throw refusal("迁移文件条目头部文件名越界", name);
  if (nameLength !== entry.rawNameBuf.length || !header.subarray(LOCAL_HEADER_SIZE).equals(entry.rawNameBuf)) {
    throw refusal("迁移文件条目头与中央目录文件名不一致", name);
  }
  const dataOffset = nameOffset + nameLength + header.readUInt16LE(28);
  if (dataOffset + entry.compressedSize > directoryOffset) throw refusal("迁移文件条目数据段越界", name);
  return dataOffset;
}

const DATA_CUT = "迁移文件数据段提前结束";

function readWhole(fd: number, entry: ZipEntry, offset: number): Buffer {
  const data = readExactly(fd, offset, entry.compressedSize, DATA_CUT);
  const isStored = entry.compressionMethod === METHOD_STORE || data.length === 0;
  const whole = isStored ? data : inflateWhole(data, entry);
  const check = createCheck(entry);
  check.add(whole);
  check.end();
  return whole;
}

function* readData(fd: number, { compressedSize }: ZipEntry, offset: number): Generator<Buffer> {
  for (let done = 0; done < compressedSize; done += STREAM_CHUNK_SIZE) {
    yield readExactly(fd, offset + done, Math.min(STREAM_CHUNK_SIZE, compressedSize - done), DATA_CUT);
  }
}

async function writeEntry(data: Iterable<Buffer>, entry: ZipEntry, path: string): Promise<void> {
  const write = (pieces: AsyncIterable<Buffer> | Iterable<Buffer>) =>
    writeFile(path, verify(pieces, entry), { flag: "wx" });
  if (entry.compressionMethod === METHOD_STORE || entry.compressedSize === 0) return write(data);
  const inflater = createInflateRaw({ chunkSize: STREAM_CHUNK_SIZE });
  // Ignored here: if reading fails, the inflater is destroyed, so that writing fails too. If writing fails, reading
  // ends as well.
  const reading = pipeline(data, inflater).catch(() => {});
  try {
    await write(inflater);
  } finally {
    inflater.destroy();
    await reading;
  }
}

function inflateWhole(data: Buffer, { entryName, uncompressedSize }: ZipEntry): Buffer {
  try {
    return inflateRawSync(data, {
      maxOutputLength: uncompressedSize,
      chunkSize: chunkSizeFor(uncompressedSize),
    });
  } catch (error) {
    throw fsErrorCode(error) === "ERR_BUFFER_TOO_LARGE" ? refusal(TOO_LARGE, entryName) : error;
  }
}

async function* verify(pieces: AsyncIterable<Buffer> | Iterable<Buffer>, entry: ZipEntry): AsyncGenerator<Buffer> {
  const check = createCheck(entry);
  for await (const piece of pieces) {
    check.add(piece);
    yield piece;
  }
  check.end();
}

/** Compares a file with what the archive says of it. */
function createCheck({ entryName, uncompressedSize, crc32: expected }: ZipEntry) {
  let size = 0;
  let checksum = 0;
  return {
    add(piece: Buffer): void {
      size += piece.length;
      if (size > uncompressedSize) throw refusal(TOO_LARGE, entryName);
      checksum = crc32(piece, checksum);
    },
    end(): void {
      if (size !== uncompressedSize) throw refusal("迁移文件条目大小与声明不符", entryName);
      if (checksum !== expected) throw refusal("迁移文件条目校验和损坏", entryName);
    },
  };
}
