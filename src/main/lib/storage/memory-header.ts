// Reads the first line of a file in which the agent loop remembers a conversation.
import { closeSync, openSync, readSync } from "node:fs";
import { isRecord } from "@velmora/shared/utils/is-record.ts";

const HEADER_BYTES = 64 * 1024;

interface MemoryHeader {
  /** The working folder. */
  cwd?: unknown;
  /** The path of the file with the conversation from which this one was branched off. */
  parentSession?: unknown;
}

/** Empty if the file is gone or damaged. */
export function readMemoryHeader(path: string): MemoryHeader {
  const bytes = Buffer.alloc(HEADER_BYTES);
  try {
    const file = openSync(path, "r");
    try {
      const length = readSync(file, bytes);
      const header: unknown = JSON.parse(bytes.toString("utf8", 0, length).split("\n", 1)[0]!);
      return isRecord(header) ? header : {};
    } finally {
      closeSync(file);
    }
  } catch {
    return {};
  }
}
