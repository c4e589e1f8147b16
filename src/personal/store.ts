// Names the data of one account, and holds the usage log of this launch.
import { createHash } from "node:crypto";
import { LocalUsageRecords, type UsageIdentity } from "./usage-records.ts";

/** The name of the account's data folder. It never changes, or the account would lose its data. */
export function accountScope(origin: string, userId: number): string {
  return createHash("sha256")
    .update(JSON.stringify([origin, userId]))
    .digest("hex");
}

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

/** Does nothing while there is no log. */
export function recordPersonalUsage(type: string, data: unknown = {}, sessionId?: string): void {
  records?.record(type, data, sessionId);
}

export async function flushPersonalUsage(): Promise<void> {
  await records?.flush();
}
