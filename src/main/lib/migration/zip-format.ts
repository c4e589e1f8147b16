// What the writer and the reader of ZIP archives share: constants of the format, and sizes.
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

/** If a field has its greatest value, the real value is in a ZIP64 record. */
export const ZIP64_UINT16_MAX = 0xffff;
export const ZIP64_UINT32_MAX = 0xffffffff;
/** Less than the limit of 32 bits, since a file may grow while it is read, and compression may make it longer. */
export const ZIP64_STREAM_THRESHOLD = 0xf0000000;

export const STREAM_CHUNK_SIZE = 256 * 1024;
export const CD_READ_CHUNK_SIZE = 1024 * 1024;
/** Up to this size, compressing in one blocking call is faster than creating a stream. */
export const ONE_CALL_SIZE = 64 * 1024;
/** The buffer for such a call. By default it is so large that creating it takes longer than compressing a tiny file. */
export const chunkSizeFor = (size: number) => Math.max(constants.Z_MIN_CHUNK, size + 1);

export function toSafeNumber(value: bigint, label: string): number {
  if (value < 0n || value > BigInt(Number.MAX_SAFE_INTEGER)) throw new Error(`迁移文件 ${label} 超出可处理范围`);
  return Number(value);
}

/** Only for data that is known to be small. */
export async function joinPieces(pieces: AsyncIterable<Buffer>): Promise<Buffer> {
  const all: Buffer[] = [];
  for await (const piece of pieces) all.push(piece);
  return Buffer.concat(all);
}
