// The port at which a person opens the program by hand. It is drawn once: an open page finds the next core there, a forwarded
// port goes on leading there, and the browser keeps what the pages have stored under that address.
import { randomInt } from "node:crypto";
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

/** No system takes the ports of outgoing connections from here. */
const RANGE = [20_000, 32_768] as const;

export const drawPort = () => randomInt(...RANGE);

const fileIn = (folder: string) => join(folder, "page-port");

/** Undefined at the first start. A damaged note costs no more than a new port. */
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
