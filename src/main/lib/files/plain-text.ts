// Text files as they come, in whichever character set they were saved. Excel on a Chinese Windows, for one, still writes
// GB18030.

const BYTE_ORDER_MARKS = [
  { encoding: "utf-8", bytes: [0xef, 0xbb, 0xbf] },
  { encoding: "utf-16le", bytes: [0xff, 0xfe] },
  { encoding: "utf-16be", bytes: [0xfe, 0xff] },
];

/** With `ignoreBOM`, the mark at the beginning stays in the text. */
export function decodeText(bytes: Uint8Array, options?: { ignoreBOM: boolean }): string {
  const marked = findMark(bytes);
  if (marked) return new TextDecoder(marked.encoding, options).decode(bytes);
  const text = new TextDecoder().decode(bytes);
  return isMostlyBroken(text) && !isBinary(bytes) ? new TextDecoder("gb18030").decode(bytes) : text;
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

export function isBinary(bytes: Uint8Array): boolean {
  return !findMark(bytes) && bytes.includes(0);
}

function findMark(bytes: Uint8Array) {
  return BYTE_ORDER_MARKS.find((mark) => mark.bytes.every((byte, index) => bytes[index] === byte));
}
