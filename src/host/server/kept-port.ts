// The port for people who open the program by hand. It is chosen only once, so that open pages and forwarded ports
// still work after a restart, and the browser keeps the pages' data for this address.
import { randomInt } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** Systems don't use these ports for outgoing connections. */
const RANGE = [20_000, 32_768] as const;

export const drawPort = () => randomInt(...RANGE);

const fileIn = (folder: string) => join(folder, "page-port");

/** Undefined at the first start. If the file is damaged, a new port is chosen. */
export function readKeptPort(folder: string): number | undefined {
  try {
    const port = Number(readFileSync(fileIn(folder), "utf8"));
    return Number.isInteger(port) && port > 0 && port < 65_536 ? port : undefined;
  } catch {
    return undefined;
  }
}

export function keepPort(folder: string, port: number): void {
  mkdirSync(folder, { recursive: true });
  writeFileSync(fileIn(folder), String(port));
}
