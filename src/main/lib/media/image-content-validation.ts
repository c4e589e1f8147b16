// Whether bytes are a complete picture of the type that they claim. A model's service refuses a whole request over one that
// isn't.

const PNG_SIGNATURE = "\x89PNG\r\n\x1a\n";
/** Length, type and checksum. */
const CHUNK_FRAME = 12;

const IMAGE_SIGNATURES = new Map<string, (bytes: Buffer) => boolean>([
  ["image/png", isPng],
  [
    "image/jpeg",
    (bytes) => bytes.length >= 4 && has(bytes, 0, "\xff\xd8\xff") && has(bytes, bytes.length - 2, "\xff\xd9"),
  ],
  [
    "image/gif",
    (bytes) => bytes.length >= 14 && (has(bytes, 0, "GIF87a") || has(bytes, 0, "GIF89a")) && bytes.at(-1) === 0x3b,
  ],
  [
    "image/webp",
    (bytes) =>
      bytes.length >= 16 &&
      has(bytes, 0, "RIFF") &&
      bytes.readUInt32LE(4) + 8 === bytes.length &&
      has(bytes, 8, "WEBP"),
  ],
]);

const BEGINNINGS: [mediaType: string, start: RegExp][] = [
  ["image/png", /^\x89PNG\r\n\x1a\n/],
  ["image/jpeg", /^\xff\xd8\xff/],
  ["image/gif", /^GIF8[79]a/],
  ["image/webp", /^RIFF[\s\S]{4}WEBP/],
];

/** The type of a picture by how it begins; nothing for what models don't take. */
export function pictureTypeOfBytes(bytes: Buffer): string | undefined {
  const start = bytes.toString("latin1", 0, 16);
  return BEGINNINGS.find(([, beginning]) => beginning.test(start))?.[0];
}

/** The same, of one in base64. */
export function pictureTypeOf(data: string): string | undefined {
  return pictureTypeOfBytes(Buffer.from(data.slice(0, 24), "base64"));
}

export function isValidImageBytes(mimeType: string, bytes: Uint8Array): boolean {
  const check = IMAGE_SIGNATURES.get(mimeType.trim().toLowerCase());
  return check?.(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length)) ?? false;
}

function isPng(bytes: Buffer): boolean {
  if (bytes.length < 45 || !has(bytes, 0, `${PNG_SIGNATURE}\0\0\0\x0dIHDR`)) return false;
  for (let start = PNG_SIGNATURE.length; start + CHUNK_FRAME <= bytes.length; ) {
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
