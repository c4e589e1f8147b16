// Reads a transcript from its end. Most questions are about the latest messages, and the file of a long session has
// many megabytes, on which the core would otherwise be busy for seconds.
import { closeSync, fstatSync, openSync, readSync } from "node:fs";
import { setImmediate } from "node:timers/promises";

const LINE_FEED = 0x0a;
const BLOCK_BYTES = 256 * 1024;

export interface StoredLine {
  text: string;
  /** Where the line begins in the file, in bytes. */
  start: number;
}

/** The lines of the file, the last one first, without blank ones. The file is only read as far as the caller goes. */
export function* linesFromEnd(path: string): Generator<StoredLine> {
  // The parts of a line that continues in blocks that were read before.
  let rest: Buffer[] = [];
  for (const { block, start } of blocksFromEnd(path, BLOCK_BYTES)) {
    let end = block.length;
    while (end > 0) {
      const feed = block.lastIndexOf(LINE_FEED, end - 1);
      if (feed < 0) break;
      yield* toLine([block.subarray(feed + 1, end), ...rest], start + feed + 1);
      rest = [];
      end = feed;
    }
    // Copied, because the block's memory is used again for the next block.
    rest.unshift(Buffer.from(block.subarray(0, end)));
  }
  yield* toLine(rest, 0);
}

function* toLine(parts: Buffer[], start: number): Generator<StoredLine> {
  const text = Buffer.concat(parts).toString("utf8");
  if (text.trim() !== "") yield { text, start };
}

/** Whether the file contains a short text. */
export function fileHolds(path: string, text: string): boolean {
  for (const isFound of searchFromEnd(path, text)) if (isFound) return true;
  return false;
}

/** The same for a text that is probably not in the file. Other work can go on meanwhile. */
export async function searchFile(path: string, text: string): Promise<boolean> {
  for (const isFound of searchFromEnd(path, text)) {
    if (isFound) return true;
    await setImmediate();
  }
  return false;
}

/** For each block, whether it contains the text. */
function* searchFromEnd(path: string, text: string): Generator<boolean> {
  const wanted = Buffer.from(text);
  // The beginning of the block that follows in the file, since the text may lie across the border.
  let border = Buffer.alloc(0);
  for (const { block } of blocksFromEnd(path, 4 * BLOCK_BYTES)) {
    yield block.includes(wanted) || Buffer.concat([block.subarray(-wanted.length), border]).includes(wanted);
    border = Buffer.from(block.subarray(0, wanted.length));
  }
}

function* blocksFromEnd(path: string, size: number): Generator<{ block: Buffer; start: number }> {
  const file = openSync(path, "r");
  try {
    const memory = Buffer.allocUnsafe(size);
    for (let end = fstatSync(file).size; end > 0; ) {
      const start = Math.max(0, end - size);
      // Fewer bytes are read if the file was cut meanwhile.
      const read = readSync(file, memory, 0, end - start, start);
      yield { block: memory.subarray(0, read), start };
      end = start;
    }
  } finally {
    closeSync(file);
  }
}
