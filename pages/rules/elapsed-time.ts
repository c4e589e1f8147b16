// Computes and formats elapsed times.
import type { WorkflowRunView } from "@velmora/shared/types/workflow.ts";

export type WorkflowTimes = Pick<WorkflowRunView, "startedAt" | "completedAt" | "pausedAt" | "pausedMs">;

/** How long a workflow has worked, without its pauses. */
export function workflowTime({ startedAt, completedAt, pausedAt, pausedMs = 0 }: WorkflowTimes, now: number): number {
  return (pausedAt ?? completedAt ?? now) - startedAt - pausedMs;
}

/** For example "3:07", and "2 小时 5 分" from one hour on. A negative time is shown as "0:00". */
export function formatClock(milliseconds: number): string {
  const seconds = Math.max(0, Math.floor(milliseconds / 1000));
  if (seconds >= 3600) return sayDuration(milliseconds);
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, "0")}`;
}

/** For a time that is being counted: "12.3s", and "1:05" from one minute on. */
export function formatCounter(milliseconds: number): string {
  return milliseconds < 60_000 ? `${(milliseconds / 1000).toFixed(1)}s` : formatClock(milliseconds);
}

/** For a final time: "850ms", "12.3s" or "1m 5s". */
export function formatDuration(milliseconds: number): string {
  if (milliseconds < 1000) return `${milliseconds}ms`;
  if (milliseconds < 60_000) return `${(milliseconds / 1000).toFixed(1)}s`;
  const seconds = Math.round(milliseconds / 1000);
  return `${Math.floor(seconds / 60)}m ${seconds % 60}s`;
}

/** As people say it, at least one second: "8 秒", "36 分 27 秒" or "2 小时 5 分". */
export function sayDuration(milliseconds: number): string {
  const seconds = Math.max(1, Math.floor(milliseconds / 1000));
  const minutes = Math.floor(seconds / 60);
  if (minutes === 0) return `${seconds} 秒`;
  return minutes < 60 ? `${minutes} 分 ${seconds % 60} 秒` : `${Math.floor(minutes / 60)} 小时 ${minutes % 60} 分`;
}
