// Writes a ZIP archive to a temporary file, which is renamed when it is complete. All writes are awaited, so that
// little memory is needed and errors end both reading and writing. Only one of its functions may run at a time.
import { randomUUID } from "node:crypto";
import { constants, mkdirSync } from "node:fs";
import { type FileHandle, open } from "node:fs/promises";
import { dirname, posix } from "node:path";
import { pipeline } from "node:stream/promises";
import { promisify } from "node:util";
import { crc32, createDeflateRaw, deflateRaw, deflateRawSync } from "node:zlib";
import { removeTree } from "../storage/folder-trees.ts";
import { renameWithRetry } from "../storage/fs-retry.ts";
import {
  chunkSizeFor,
  FLAG_DATA_DESCRIPTOR,
  FLAG_UTF8,
  joinPieces,
  METHOD_DEFLATE,
  METHOD_STORE,
  ONE_CALL_SIZE,
  STREAM_CHUNK_SIZE,
  toSafeNumber,
  ZIP64_STREAM_THRESHOLD,
  ZIP64_UINT32_MAX,
} from "./zip-format.ts";
import {
  centralHeader,
  dataDescriptor,
  endRecords,
  localHeader,
  toDosDateTime,
  type WrittenEntry,
} from "./zip-records.ts";

const INCOMPRESSIBLE_EXTENSIONS = new Set(
  `.zip .gz .bz2 .xz .zst .7z .rar .png .jpg .jpeg .webp .gif .heic .avif .mp4 .mov .mkv .avi .webm .m4v .mp3 .m4a .aac
  .ogg .flac .pdf .woff .woff2 .docx .xlsx .pptx .dmg .pkg .exe .msi .asar
  .velmora-backup .velmora-share .velmora-personal-backup .velmora-personal-share`.split(/\s+/),
);

/** Only the owner may read the file, since backups contain transcripts and keys of MCP servers. */
const PRIVATE = 0o600;

export class StreamingZipWriter {
  readonly outputPath: string;
  readonly tempPath: string;
  readonly #zip64Threshold: number;
  readonly #entries: WrittenEntry[] = [];
  readonly #seenNames = new Set<string>();
  #output: FileHandle | undefined;
  #outputError: unknown;
  /** Small records, which are written together. */
  #waiting: Buffer[] = [];
  #writtenUpTo = 0;
  #offset = 0;
  #closed = false;

  constructor(outputPath: string, zip64Threshold = ZIP64_STREAM_THRESHOLD) {
    this.outputPath = outputPath;
    this.tempPath = `${outputPath}.tmp-${randomUUID()}`;
    this.#zip64Threshold = zip64Threshold;
    mkdirSync(dirname(outputPath), { recursive: true });
  }

  /** For small data. If a name is used twice, the first entry counts, as with files. */
  async addBuffer(zipPath: string, data: Buffer, mtime = new Date()): Promise<void> {
    const name = this.#freeName(zipPath);
    if (!name) return;
    const entry = this.#beginEntry(name, mtime);
    const deflated = data.length > 0 && isCompressible(name) ? await deflateWhole(data) : data;
    const stored = deflated.length < data.length ? deflated : data;
    entry.method = stored === data ? METHOD_STORE : METHOD_DEFLATE;
    entry.crc32 = crc32(data);
    entry.compressedSize = stored.length;
    entry.uncompressedSize = data.length;
    await this.#write(localHeader(entry));
    await this.#write(stored);
    this.#entries.push(entry);
  }

  /** If reading the file fails, the archive can still be continued: the directory doesn't list the incomplete entry. */
  async addLocalFile(filePath: string, zipPath: string): Promise<void> {
    const name = this.#freeName(zipPath);
    if (!name) return;
    // Without this flag, opening a named pipe would wait for ever.
    await using file = await open(filePath, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
    const status = await file.stat({ bigint: true });
    if (!status.isFile()) throw new Error(`不是普通文件: ${filePath}`);
    const size = toSafeNumber(status.size, "文件大小");
    const entry = this.#beginEntry(name, status.mtime);
    if (size === 0) {
      await this.#write(localHeader(entry));
    } else {
      const isZip64 = size >= this.#zip64Threshold;
      entry.flag |= FLAG_DATA_DESCRIPTOR;
      entry.method = isCompressible(name) ? METHOD_DEFLATE : METHOD_STORE;
      await this.#write(localHeader(entry, isZip64));
      await this.#writeData({ file, filePath, size, limit: isZip64 ? Infinity : ZIP64_UINT32_MAX }, entry);
      await this.#write(dataDescriptor(entry, isZip64));
    }
    this.#entries.push(entry);
  }

  /** Throws if the archive itself has failed, and nothing can be added to it. Errors of a single file don't count. */
  assertWritable(): void {
    if (this.#closed) throw new Error("ZIP 写入器已关闭");
    if (this.#outputError) throw this.#outputError;
  }

  /** If it fails, call `abort`. */
  async finalize(): Promise<void> {
    const start = this.#offset;
    for (const entry of this.#entries) await this.#write(centralHeader(entry));
    await this.#write(endRecords(this.#entries.length, start, this.#offset - start));
    const output = await this.#flush();
    // Written to the disk completely, since the file may replace an older backup.
    await output.sync();
    await output.close();
    this.#closed = true;
    renameWithRetry(this.tempPath, this.outputPath);
  }

  /** Never throws. The file at the output path isn't changed. */
  async abort(): Promise<void> {
    this.#closed = true;
    const report = (error: unknown) => console.warn("[数据迁移] 清理未完成的归档失败:", error);
    await this.#output?.close().catch(report);
    await removeTree(this.tempPath).catch(report);
  }

  #freeName(zipPath: string): string | undefined {
    this.assertWritable();
    const name = zipPath.replaceAll("\\", "/").replace(/^\/+/, "");
    return name === "" || this.#seenNames.has(name) ? undefined : name;
  }

  #beginEntry(name: string, mtime: Date): WrittenEntry {
    this.#seenNames.add(name);
    return {
      nameBuf: Buffer.from(name),
      method: METHOD_STORE,
      flag: FLAG_UTF8,
      ...toDosDateTime(mtime),
      crc32: 0,
      compressedSize: 0,
      uncompressedSize: 0,
      localHeaderOffset: this.#offset,
    };
  }

  async #writeData(source: Source, entry: WrittenEntry): Promise<void> {
    const pieces = readPieces(source, entry);
    const writeAll = async (data: AsyncIterable<Buffer> | Buffer[]) => {
      for await (const piece of data) {
        entry.compressedSize += piece.length;
        if (entry.compressedSize >= source.limit)
          throw new Error(`压缩数据超出 32 位流式描述符范围: ${source.filePath}`);
        await this.#write(piece);
      }
    };
    if (entry.method === METHOD_STORE) return writeAll(pieces);
    if (source.size <= ONE_CALL_SIZE) return writeAll([await deflateWhole(await joinPieces(pieces))]);
    const deflater = createDeflateRaw({ chunkSize: STREAM_CHUNK_SIZE });
    // If reading or writing fails, the deflater is destroyed, which ends the other side. The next entry may only begin
    // when both have ended.
    const [written, read] = await Promise.allSettled([writeAll(deflater), pipeline(pieces, deflater)]);
    for (const side of [written, read]) if (side.status === "rejected") throw side.reason;
  }

  async #write(bytes: Buffer): Promise<void> {
    this.assertWritable();
    this.#waiting.push(bytes);
    this.#offset += bytes.length;
    if (this.#offset - this.#writtenUpTo >= STREAM_CHUNK_SIZE) await this.#flush();
  }

  async #flush(): Promise<FileHandle> {
    const bytes = Buffer.concat(this.#waiting);
    this.#waiting = [];
    this.#writtenUpTo = this.#offset;
    try {
      this.#output ??= await open(this.tempPath, "wx", PRIVATE);
      await this.#output.appendFile(bytes);
      return this.#output;
    } catch (error) {
      this.#outputError = error;
      throw error;
    }
  }
}

interface Source {
  file: FileHandle;
  filePath: string;
  /** The size when the file was opened. */
  size: number;
  /** The size from which the entry's records would be too small. */
  limit: number;
}

/** Reads to the present end of the file, and adds the size and checksum to the entry. */
async function* readPieces({ file, filePath, size, limit }: Source, entry: WrittenEntry): AsyncGenerator<Buffer> {
  for (;;) {
    const expected = size - entry.uncompressedSize;
    const buffer = Buffer.allocUnsafe(expected < 0 ? STREAM_CHUNK_SIZE : Math.min(expected + 1, STREAM_CHUNK_SIZE));
    const { bytesRead } = await file.read(buffer, 0, buffer.length, entry.uncompressedSize);
    if (bytesRead === 0) return;
    const piece = buffer.subarray(0, bytesRead);
    entry.crc32 = crc32(piece, entry.crc32);
    entry.uncompressedSize += bytesRead;
    if (entry.uncompressedSize >= limit)
      throw new Error(`文件在导出过程中持续增长超出 32 位流式描述符范围: ${filePath}`);
    yield piece;
  }
}

const isCompressible = (name: string) => !INCOMPRESSIBLE_EXTENSIONS.has(posix.extname(name).toLowerCase());

async function deflateWhole(data: Buffer): Promise<Buffer> {
  if (data.length > ONE_CALL_SIZE) return promisify(deflateRaw)(data);
  // Copied, since zlib's result is part of a larger buffer, which would stay in memory with it.
  return Buffer.from(deflateRawSync(data, { chunkSize: chunkSizeFor(data.length) }));
}
