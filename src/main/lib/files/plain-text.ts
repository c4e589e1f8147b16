// Text files as they come, in whichever character set they were saved. Excel on a Chinese Windows, for one, still writes
// GB18030.

const BYTE_ORDER_MARKS = [
  { encoding: "utf-8", bytes: [0xef, 0xbb, 0xbf] },
  { encoding: "utf-16le", bytes: [0xff, 0xfe] },
  { encoding: "utf-16be", bytes: [0xfe, 0xff] },
];

export function decodeText(bytes: Uint8Array): string {
  const marked = findMark(bytes);
  if (marked) return new TextDecoder(marked.encoding).decode(bytes);
  const text = new TextDecoder().decode(bytes);
  const replaced = text.match(/\uFFFD/g)?.length ?? 0;
  // A single broken byte doesn't make a log Chinese.
  if (replaced === 0 || replaced <= (text.match(/[^\0-\x7F\uFFFD]/g)?.length ?? 0)) return text;
  return new TextDecoder("gb18030").decode(bytes);
}

export function isBinary(bytes: Uint8Array): boolean {
  return !findMark(bytes) && bytes.includes(0);
}

function findMark(bytes: Uint8Array) {
  return BYTE_ORDER_MARKS.find((mark) => mark.bytes.every((byte, index) => bytes[index] === byte));
}
