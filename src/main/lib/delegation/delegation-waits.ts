// A parent waits for its children. Nothing is polled, and a wait that runs out leaves the children running.
import {
  DEFAULT_DELEGATION_WAIT_SECONDS,
  type DelegationRecord,
  MAX_DELEGATION_WAIT_SECONDS,
} from "./delegation-records.ts";
import { getDelegationResult, getDelegationSummary, getLiveRecord, listLiveRecords } from "./delegation-views.ts";

export interface WaitRequest {
  /** All that are running, when there are none. */
  delegationIds?: readonly string[];
  mode?: "all" | "any";
  minCompleted?: number;
  timeoutSeconds?: number;
}

export async function waitForDelegations(parentSessionId: string, request: WaitRequest, signal?: AbortSignal) {
  const { live, settled } = resolveWaitTargets(parentSessionId, request.delegationIds ?? []);
  const targets = live.length + settled.length;
  if (targets === 0) return { delegations: [], note: "没有找到可等待的协作委派" };

  const mode = request.mode ?? "all";
  const wanted = mode === "all" ? targets : clamp(request.minCompleted ?? 1, 1, targets);
  const seconds = clamp(request.timeoutSeconds ?? DEFAULT_DELEGATION_WAIT_SECONDS, 0, MAX_DELEGATION_WAIT_SECONDS);
  const status = await waitForLiveRecords(live, seconds, wanted - settled.length, signal);

  const views = [...live.map(getDelegationSummary), ...settled];
  const runningCount = views.filter((view) => view.status === "running").length;
  return { status, mode, completedCount: views.length - runningCount, runningCount, delegations: views };
}

const clamp = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);

/** A delegation that isn't in memory has no run to wait for, whatever its session says. */
function resolveWaitTargets(parentSessionId: string, ids: readonly string[]) {
  const live = ids.length > 0 ? [] : listLiveRecords(parentSessionId).filter(isRunning);
  const settled = [];
  for (const id of ids) {
    const record = getLiveRecord(parentSessionId, id);
    if (record) live.push(record);
    else settled.push(getDelegationResult(parentSessionId, id));
  }
  return { live, settled };
}

const isRunning = ({ status }: DelegationRecord) => status === "running";

/** Until `wanted` of the records have ended. Rejects when the call is aborted. */
export async function waitForLiveRecords(
  records: readonly DelegationRecord[],
  seconds: number,
  wanted: number,
  signal?: AbortSignal,
): Promise<"completed" | "timeout"> {
  const running = records.filter(isRunning);
  let missing = wanted - (records.length - running.length);
  if (missing <= 0) return "completed";
  signal?.throwIfAborted();

  const { promise, resolve, reject } = Promise.withResolvers<"completed" | "timeout">();
  for (const { completion } of running) void completion.promise.then(() => --missing <= 0 && resolve("completed"));
  const timer = setTimeout(resolve, seconds * 1000, "timeout");
  const abort = () => reject(signal?.reason);
  signal?.addEventListener("abort", abort);
  try {
    return await promise;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", abort);
  }
}
