// What the writer and the reader of ZIP archives share: the constants of PKWARE's application note, and sizes.
import { constants } from "node:zlib";

export const LFH_SIGNATURE = 0x04034b50;
export const DATA_DESC_SIGNATURE = 0x08074b50;
export const CEN_SIGNATURE = 0x02014b50;
export const EOCD_SIGNATURE = 0x06054b50;
export const ZIP64_EOCD_SIGNATURE = 0x06064b50;
export const ZIP64_LOCATOR_SIGNATURE = 0x07064b50;
export const ZIP64_EXTRA_ID = 0x0001;

export const METHOD_STORE = 0;
export const METHOD_DEFLATE = 8;

export const FLAG_ENCRYPTED = 0x0001;
export const FLAG_DATA_DESCRIPTOR = 0x0008;
export const FLAG_UTF8 = 0x0800;

/** A field that holds its largest value says that the true one stands in a ZIP64 record. */
export const ZIP64_UINT16_MAX = 0xffff;
export const ZIP64_UINT32_MAX = 0xffffffff;
/** Below the limit of 32 bits, since a file may grow while it is read, and deflating may make it larger. */
export const ZIP64_STREAM_THRESHOLD = 0xf0000000;

export const STREAM_CHUNK_SIZE = 256 * 1024;
export const CD_READ_CHUNK_SIZE = 1024 * 1024;
/** Up to this size, one blocking call of zlib is over sooner than a stream is set up. */
export const ONE_CALL_SIZE = 64 * 1024;
/** For such a call. Its own choice is so large that for a tiny file, making the buffer takes longest. */
export const chunkSizeFor = (size: number) => Math.max(constants.Z_MIN_CHUNK, size + 1);

export function toSafeNumber(value: bigint, label: string): number {
  if (value < 0n || value > BigInt(Number.MAX_SAFE_INTEGER)) throw new Error(`迁移文件 ${label} 超出可处理范围`);
  return Number(value);
}

/** For data that is known to be small. */
export async function joinPieces(pieces: AsyncIterable<Buffer>): Promise<Buffer> {
  const all: Buffer[] = [];
  for await (const piece of pieces) all.push(piece);
  return Buffer.concat(all);
}
