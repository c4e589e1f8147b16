// Starts a process. On Windows, the connection to a new process is sometimes not there yet; in this case it tries
// again. Each start blocks the core for a moment, so if many processes are started at once, other work runs between
// them.
import { setTimeout as wait } from "node:timers/promises";
import { letOthersFirst } from "../storage/with-pauses.ts";

export const UTILITY_PROCESS_START_CANCELLED_CODE = "UTILITY_PROCESS_START_CANCELLED";
const UTILITY_PROCESS_START_RETRY_DELAYS_MS = [25, 100];

export interface UtilityProcessStart<Process> {
  start: () => Process;
  /** Returns false if the process isn't needed any more. */
  shouldGoOn: () => boolean;
  platform?: NodeJS.Platform;
  sleep?: (ms: number) => Promise<unknown>;
}

export async function startUtilityProcessWithRetry<Process>({
  start,
  shouldGoOn,
  platform = process.platform,
  sleep = wait,
}: UtilityProcessStart<Process>): Promise<Process> {
  await letOthersFirst();
  let failure: unknown;
  for (let attempt = 0; ; attempt++) {
    if (!shouldGoOn()) {
      const error = new Error("Utility process startup cancelled", { cause: failure });
      throw Object.assign(error, { code: UTILITY_PROCESS_START_CANCELLED_CODE });
    }
    try {
      return start();
    } catch (error) {
      const delay = UTILITY_PROCESS_START_RETRY_DELAYS_MS[attempt];
      if (delay === undefined || platform !== "win32" || !isNotConnected(error)) throw error;
      failure = error;
      await sleep(delay);
    }
  }
}

function isNotConnected(error: unknown): boolean {
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  return code === "ENOTCONN" || (typeof message === "string" && /\bENOTCONN\b/.test(message));
}
