// Text files as they come, in whichever character set they were saved. Excel on a Chinese Windows, for one, still writes
// GB18030.
import { isUtf8 } from "node:buffer";

const BYTE_ORDER_MARKS = [
  { encoding: "utf-8", bytes: [0xef, 0xbb, 0xbf] },
  { encoding: "utf-16le", bytes: [0xff, 0xfe] },
  { encoding: "utf-16be", bytes: [0xfe, 0xff] },
];

/** With `ignoreBOM`, the mark at the beginning stays in the text. */
export function decodeText(bytes: Uint8Array, options?: { ignoreBOM: boolean }): string {
  return new TextDecoder(detectEncoding(bytes), options).decode(bytes);
}

/** `text` in the character set of the file that it was read from with `ignoreBOM`. Fails where something would be lost. */
export async function encodeLike(original: Uint8Array, text: string): Promise<Buffer> {
  const detected = detectEncoding(original);
  const decode = (bytes: Uint8Array) => new TextDecoder(detected, { ignoreBOM: true }).decode(bytes);
  const before = decode(original);
  // Whoever reads GBK need not know the longer codes of GB18030.
  for (const encoding of detected === "gb18030" ? ["gbk", detected] : [detected]) {
    if (!(await encode(before, encoding)).equals(original)) continue;
    const bytes = await encode(text, encoding);
    if (decode(bytes) === text) return bytes;
    throw new Error(`新内容里有 ${encoding.toUpperCase()} 编码无法保存的字符，文件没有改动`);
  }
  throw new Error("无法确定这个文件的字符编码，修改会损坏其中的内容，文件没有改动");
}

async function encode(text: string, encoding: string): Promise<Buffer> {
  if (encoding === "utf-8") return Buffer.from(text);
  const { default: iconv } = await import("iconv-lite");
  return iconv.encode(text, encoding);
}

function detectEncoding(bytes: Uint8Array): string {
  const marked = findMark(bytes);
  if (marked || isUtf8(bytes) || isBinary(bytes)) return marked?.encoding ?? "utf-8";
  return isMostlyBroken(new TextDecoder().decode(bytes)) ? "gb18030" : "utf-8";
}

/** A single broken byte doesn't make a log Chinese. */
function isMostlyBroken(text: string): boolean {
  if (!text.includes("\uFFFD")) return false;
  let surplus = 0;
  // A list of all matches would take seconds, and many times the memory of a large text.
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index);
    if (code > 0x7f) surplus += code === 0xfffd ? 1 : -1;
  }
  return surplus > 0;
}

/** A small PDF file may have no zero byte. */
export function isBinary(bytes: Uint8Array): boolean {
  return !findMark(bytes) && (bytes.includes(0) || Buffer.from(bytes.subarray(0, 5)).toString("latin1") === "%PDF-");
}

function findMark(bytes: Uint8Array) {
  return BYTE_ORDER_MARKS.find((mark) => mark.bytes.every((byte, index) => bytes[index] === byte));
}
