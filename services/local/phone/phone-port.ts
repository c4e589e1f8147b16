// The record of the phone's port. A paired phone knows the port, so it is drawn once; the start script reads it too.
import { readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";

export interface PhonePort {
  port: number;
  /** False while another program has the port: nobody may send a login there. */
  isOurs: boolean;
}

const fileIn = (dataDir: string) => join(dataDir, "phone.json");

export function readPhonePort(dataDir: string): PhonePort | undefined {
  try {
    const { port, isOurs } = JSON.parse(readFileSync(fileIn(dataDir), "utf8"));
    return Number.isInteger(port) && port > 0 && port < 65_536 ? { port, isOurs: isOurs === true } : undefined;
  } catch {
    // A new port costs no more than a new scan.
    return undefined;
  }
}

export function keepPhonePort(dataDir: string, record: PhonePort): void {
  const file = fileIn(dataDir);
  writeFileSync(`${file}.tmp`, JSON.stringify(record), { mode: 0o600 });
  renameSync(`${file}.tmp`, file);
}

/** Of the service that runs in this folder. */
export function readPhoneOrigin(dataDir: string): string | undefined {
  const record = readPhonePort(dataDir);
  return record?.isOurs ? `http://127.0.0.1:${record.port}` : undefined;
}
