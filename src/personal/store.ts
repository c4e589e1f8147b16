// Names the data of one account, and records its use of the program. The usage log itself is not built yet: records are
// dropped.
import { createHash } from "node:crypto";

/** The name of the account's data folder. It never changes, or the account would lose its data. */
export function accountScope(origin: string, userId: number): string {
  return createHash("sha256")
    .update(JSON.stringify([origin, userId]))
    .digest("hex");
}

export function recordPersonalUsage(_type: string, _data: unknown = {}, _sessionId?: string): void {}

export async function flushPersonalUsage(): Promise<void> {}
