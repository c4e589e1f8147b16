// Stores the port for phones. It is chosen only once, since paired phones know it. The start script reads it too.
import { readFileSync, renameSync, writeFileSync } from "node:fs";
import { join } from "node:path";

export interface PhonePort {
  port: number;
  /** False if another program uses the port. No login may be sent there then. */
  isOurs: boolean;
}

const fileIn = (dataDir: string) => join(dataDir, "phone.json");

export function readPhonePort(dataDir: string): PhonePort | undefined {
  try {
    const { port, isOurs } = JSON.parse(readFileSync(fileIn(dataDir), "utf8"));
    return Number.isInteger(port) && port > 0 && port < 65_536 ? { port, isOurs: isOurs === true } : undefined;
  } catch {
    // Without the file, a new port is chosen, and phones only have to scan the code again.
    return undefined;
  }
}

export function keepPhonePort(dataDir: string, record: PhonePort): void {
  const file = fileIn(dataDir);
  writeFileSync(`${file}.tmp`, JSON.stringify(record), { mode: 0o600 });
  renameSync(`${file}.tmp`, file);
}

/** The address for phones of the service in this folder. */
export function readPhoneOrigin(dataDir: string): string | undefined {
  const record = readPhonePort(dataDir);
  return record?.isOurs ? `http://127.0.0.1:${record.port}` : undefined;
}
