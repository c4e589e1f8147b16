// Finds and reads the central directory of a ZIP or ZIP64 archive.
import { readSync } from "node:fs";
import {
  CD_READ_CHUNK_SIZE,
  CEN_SIGNATURE,
  EOCD_SIGNATURE,
  FLAG_UTF8,
  toSafeNumber,
  ZIP64_EOCD_SIGNATURE,
  ZIP64_EXTRA_ID,
  ZIP64_LOCATOR_SIGNATURE,
  ZIP64_UINT16_MAX,
  ZIP64_UINT32_MAX,
} from "./zip-format.ts";
import { fromDosDateTime } from "./zip-records.ts";

export interface ZipEntry {
  /** Its parts are separated by "/". */
  entryName: string;
  rawNameBuf: Buffer;
  isDirectory: boolean;
  modifiedAt: Date;
  compressionMethod: number;
  compressedSize: number;
  uncompressedSize: number;
  crc32: number;
  generalPurposeBitFlag: number;
  localHeaderOffset: number;
}

const END_SIZE = 22;
const LOCATOR_SIZE = 20;
const ZIP64_END_SIZE = 56;
const CENTRAL_HEADER_SIZE = 46;

const SEVERAL_DISKS = "暂不支持分卷或多磁盘迁移文件";
const DIRECTORY_CUT = "迁移文件中央目录已截断或损坏";

export function readCentralDirectoryEntries(
  fd: number,
  fileSize: number,
): { entries: ZipEntry[]; directoryOffset: number } {
  const { total, size, offset } = locateCentralDirectory(fd, fileSize);
  const reader = new BufferedFdReader(fd, offset, offset + size);
  const entries: ZipEntry[] = [];
  while (entries.length < total) entries.push(readEntry(reader));
  if (reader.remaining > 0) throw new Error("无效的迁移文件：中央目录大小与条目不匹配");
  return { entries, directoryOffset: offset };
}

export function readExactly(fd: number, position: number, length: number, whenCut = "迁移文件已截断或损坏"): Buffer {
  const bytes = Buffer.allocUnsafe(length);
  for (let filled = 0; filled < length; ) {
    const bytesRead = readSync(fd, bytes, filled, length - filled, position + filled);
    if (bytesRead === 0) throw new Error(whenCut);
    filled += bytesRead;
  }
  return bytes;
}

// --- Its place -------------------------------------------------------------------------------------------------------

interface EndRecord {
  disk: number;
  directoryDisk: number;
  onThisDisk: number;
  total: number;
  size: number;
  offset: number;
}

function locateCentralDirectory(fd: number, fileSize: number): EndRecord {
  if (fileSize < END_SIZE) throw new Error("无效的迁移文件：不是合法的 ZIP 归档");
  const tailStart = Math.max(0, fileSize - END_SIZE - ZIP64_UINT16_MAX);
  const tail = readExactly(fd, tailStart, fileSize - tailStart);
  const at = findEndRecord(tail);
  const end = readZip64End(fd, tailStart + at, fileSize) ?? {
    disk: tail.readUInt16LE(at + 4),
    directoryDisk: tail.readUInt16LE(at + 6),
    onThisDisk: tail.readUInt16LE(at + 8),
    total: tail.readUInt16LE(at + 10),
    size: tail.readUInt32LE(at + 12),
    offset: tail.readUInt32LE(at + 16),
  };
  if (end.disk !== 0 || end.directoryDisk !== 0 || end.onThisDisk !== end.total) throw new Error(SEVERAL_DISKS);
  if (end.offset + end.size > fileSize) throw new Error("无效的迁移文件：中央目录超出文件末尾");
  return end;
}

/**
 * The signature may also occur in the archive's comment. In the right place, the comment ends at the end of the file.
 */
function findEndRecord(tail: Buffer): number {
  for (let at = tail.length - END_SIZE; at >= 0; at--) {
    if (tail.readUInt32LE(at) === EOCD_SIGNATURE && at + END_SIZE + tail.readUInt16LE(at + 20) === tail.length)
      return at;
  }
  throw new Error("无效的迁移文件：找不到 ZIP 目录尾记录");
}

function readZip64End(fd: number, endOffset: number, fileSize: number): EndRecord | undefined {
  if (endOffset < LOCATOR_SIZE) return undefined;
  const locator = readExactly(fd, endOffset - LOCATOR_SIZE, LOCATOR_SIZE);
  if (locator.readUInt32LE(0) !== ZIP64_LOCATOR_SIGNATURE) return undefined;
  const offset = readLarge(locator, 8, "ZIP64 EOCD 偏移");
  if (locator.readUInt32LE(4) !== 0 || locator.readUInt32LE(16) > 1) throw new Error(SEVERAL_DISKS);
  if (offset + ZIP64_END_SIZE > fileSize) throw new Error("无效的迁移文件：ZIP64 目录尾偏移越界");
  const record = readExactly(fd, offset, ZIP64_END_SIZE);
  if (record.readUInt32LE(0) !== ZIP64_EOCD_SIGNATURE) throw new Error("无效的迁移文件：ZIP64 目录尾签名无效");
  if (record.readBigUInt64LE(4) < 44n) throw new Error("无效的迁移文件：ZIP64 目录尾记录长度无效");
  return {
    disk: record.readUInt32LE(16),
    directoryDisk: record.readUInt32LE(20),
    onThisDisk: readLarge(record, 24, "ZIP64 本卷条目数"),
    total: readLarge(record, 32, "ZIP64 条目数"),
    size: readLarge(record, 40, "ZIP64 中央目录大小"),
    offset: readLarge(record, 48, "ZIP64 中央目录偏移"),
  };
}

const readLarge = (bytes: Buffer, at: number, label: string) => toSafeNumber(bytes.readBigUInt64LE(at), label);

// --- Its entries -----------------------------------------------------------------------------------------------------

/** Reads one section of a file in large blocks. */
class BufferedFdReader {
  readonly #fd: number;
  readonly #end: number;
  #position: number;
  #ahead: Buffer = Buffer.alloc(0);

  constructor(fd: number, start: number, end: number) {
    this.#fd = fd;
    this.#position = start;
    this.#end = end;
  }

  get remaining(): number {
    return this.#ahead.length + this.#end - this.#position;
  }

  take(length: number): Buffer {
    if (length > this.remaining) throw new Error(DIRECTORY_CUT);
    if (length > this.#ahead.length) {
      const size = Math.min(Math.max(CD_READ_CHUNK_SIZE, length - this.#ahead.length), this.#end - this.#position);
      const block = readExactly(this.#fd, this.#position, size, "迁移文件中央目录读取中断");
      this.#position += size;
      this.#ahead = Buffer.concat([this.#ahead, block]);
    }
    const taken = this.#ahead.subarray(0, length);
    this.#ahead = this.#ahead.subarray(length);
    return taken;
  }
}

function readEntry(reader: BufferedFdReader): ZipEntry {
  const header = reader.take(CENTRAL_HEADER_SIZE);
  if (header.readUInt32LE(0) !== CEN_SIGNATURE) throw new Error("无效的迁移文件：中央目录条目签名损坏");
  const nameEnd = header.readUInt16LE(28);
  const extraEnd = nameEnd + header.readUInt16LE(30);
  const rest = reader.take(extraEnd + header.readUInt16LE(32));
  // Copied, since a part of the block would keep all of it in memory.
  const rawNameBuf = Buffer.from(rest.subarray(0, nameEnd));
  const sizes = {
    uncompressedSize: header.readUInt32LE(24),
    compressedSize: header.readUInt32LE(20),
    localHeaderOffset: header.readUInt32LE(42),
  };
  const generalPurposeBitFlag = header.readUInt16LE(8);
  const largeSizes = parseZip64ExtraField(rest.subarray(nameEnd, extraEnd), sizes);
  const entryName = decodeZipFileName(rawNameBuf, generalPurposeBitFlag).replaceAll("\\", "/");
  return {
    entryName,
    rawNameBuf,
    isDirectory: entryName.endsWith("/"),
    modifiedAt: fromDosDateTime({ dosTime: header.readUInt16LE(12), dosDate: header.readUInt16LE(14) }),
    compressionMethod: header.readUInt16LE(10),
    crc32: header.readUInt32LE(16),
    generalPurposeBitFlag,
    ...sizes,
    ...largeSizes,
  };
}

/** In the order of the extra field. It only contains the values for which the header has no room. */
const ZIP64_FIELDS = [
  ["uncompressedSize", "未压缩大小"],
  ["compressedSize", "压缩大小"],
  ["localHeaderOffset", "局部头偏移"],
] as const;

type Sizes = Pick<ZipEntry, (typeof ZIP64_FIELDS)[number][0]>;

function parseZip64ExtraField(extra: Buffer, sizes: Sizes): Partial<Sizes> {
  const needed = ZIP64_FIELDS.filter(([field]) => sizes[field] === ZIP64_UINT32_MAX);
  if (needed.length === 0) return {};
  const data = findZip64Data(extra);
  const values = needed.map(([field, label], index) => {
    if (8 * (index + 1) > data.length) throw new Error(`迁移文件 ZIP64 扩展头缺少${label}`);
    return [field, readLarge(data, 8 * index, `条目${label}`)];
  });
  return Object.fromEntries(values);
}

function findZip64Data(extra: Buffer): Buffer {
  for (let at = 0; at + 4 <= extra.length; ) {
    const end = at + 4 + extra.readUInt16LE(at + 2);
    if (end > extra.length) break;
    if (extra.readUInt16LE(at) === ZIP64_EXTRA_ID) return extra.subarray(at + 4, end);
    at = end;
  }
  throw new Error("迁移文件缺少必需的 ZIP64 扩展头");
}

const STRICT_UTF8 = new TextDecoder("utf-8", { fatal: true });
const CP437_UPPER_HALF =
  "ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐" +
  "└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00a0";

/** Tries UTF-8 even if the flag isn't set, since many programs forget it. */
function decodeZipFileName(bytes: Buffer, flags: number): string {
  try {
    return STRICT_UTF8.decode(bytes);
  } catch {
    if (flags & FLAG_UTF8) throw new Error("迁移文件包含无效的 UTF-8 文件名");
    return Array.from(bytes, (byte) => (byte < 0x80 ? String.fromCharCode(byte) : CP437_UPPER_HALF[byte - 0x80])).join(
      "",
    );
  }
}
