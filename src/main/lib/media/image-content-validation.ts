// Checks pictures before they are sent to a model. A single one that is damaged or has a wrong type would make the
// service refuse the whole request.

const PNG_START = 8;
/** The length, the type and the checksum. */
const CHUNK_FRAME = 12;

const IMAGE_SIGNATURES: Record<string, { begins: RegExp; isWhole(bytes: Buffer): boolean }> = {
  "image/png": { begins: /^\x89PNG\r\n\x1a\n/, isWhole: isWholePng },
  "image/jpeg": { begins: /^\xff\xd8\xff/, isWhole: (bytes) => has(bytes, bytes.length - 2, "\xff\xd9") },
  "image/gif": { begins: /^GIF8[79]a/, isWhole: (bytes) => bytes.length >= 14 && bytes.at(-1) === 0x3b },
  "image/webp": {
    begins: /^RIFF[\s\S]{4}WEBP/,
    isWhole: (bytes) => bytes.length >= 16 && bytes.readUInt32LE(4) + 8 === bytes.length,
  },
};

/** The type of a picture by its first bytes. Undefined for types that models don't accept. */
export function pictureTypeOfBytes(bytes: Buffer): string | undefined {
  const start = bytes.toString("latin1", 0, 16);
  return Object.keys(IMAGE_SIGNATURES).find((mediaType) => IMAGE_SIGNATURES[mediaType]!.begins.test(start));
}

/** The same for a picture in base64. */
export function pictureTypeOf(data: string): string | undefined {
  return pictureTypeOfBytes(Buffer.from(data.slice(0, 24), "base64"));
}

/** Whether the bytes are a complete picture of the given type. */
export function isValidImageBytes(mimeType: string, bytes: Uint8Array): boolean {
  const picture = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  const type = pictureTypeOfBytes(picture);
  return type !== undefined && type === mimeType.trim().toLowerCase() && IMAGE_SIGNATURES[type]!.isWhole(picture);
}

function isWholePng(bytes: Buffer): boolean {
  if (bytes.length < 45 || !has(bytes, PNG_START, "\0\0\0\x0dIHDR")) return false;
  for (let start = PNG_START; start + CHUNK_FRAME <= bytes.length; ) {
    const length = bytes.readUInt32BE(start);
    const end = start + CHUNK_FRAME + length;
    if (has(bytes, start + 4, "IEND")) return length === 0 && end === bytes.length;
    start = end;
  }
  return false;
}

function has(bytes: Buffer, at: number, text: string): boolean {
  return bytes.toString("latin1", at, at + text.length) === text;
}
