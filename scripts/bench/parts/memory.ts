import { readFileSync } from "node:fs";
import type { RunningProcess } from "../../processes.ts";

/** In MB. What processes share is divided among them. */
export function proportionalMemory(processes: readonly RunningProcess[]): number {
  const sizes = processes.map(({ pid }) => {
    const match = /^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${pid}/smaps_rollup`, "utf8"));
    return Number(match?.[1] ?? 0);
  });
  return Math.round(sizes.reduce((sum, size) => sum + size, 0) / 1024);
}
