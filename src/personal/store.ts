// The name of an account's data folder, and the usage log of this start of the program.
import { createHash } from "node:crypto";
import { LocalUsageRecords, type UsageIdentity } from "./usage-records.ts";

/** The name must never change, or the account would lose its data. */
export function accountScope(origin: string, userId: number): string {
  return createHash("sha256")
    .update(JSON.stringify([origin, userId]))
    .digest("hex");
}

/** Imported like a log, since all parts of the program write into it, whether there is one or not. */
let records: LocalUsageRecords | undefined;

export async function initializeUsageRecords(directory: string, identity: UsageIdentity): Promise<void> {
  records = undefined;
  const opened = new LocalUsageRecords(directory, identity);
  await opened.initialize();
  records = opened;
  opened.record("app.opened");
}

export function getUsageRecords(): LocalUsageRecords {
  if (!records) throw new Error("本地使用记录尚未就绪");
  return records;
}

/** Does nothing if there is no log. */
export function recordPersonalUsage(type: string, data: unknown = {}, sessionId?: string): void {
  records?.record(type, data, sessionId);
}

export async function flushPersonalUsage(): Promise<void> {
  await records?.flush();
}
