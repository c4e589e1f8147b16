// Prepares a branch of a conversation in a thread of its own, so that the core isn't blocked.
import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { getSdkConfigDir } from "../storage/config-paths.ts";
import type { BranchJob, BranchReplies } from "./branch-worker.ts";

/** Fails with the thread's error. */
export async function prepareBranch<Job extends BranchJob>(job: Job): Promise<BranchReplies[Job["kind"]]> {
  const worker = new Worker(new URL("./branch-worker.ts", import.meta.url), {
    workerData: { agentDir: getSdkConfigDir(), job },
  });
  try {
    const [reply] = await once(worker, "message");
    return reply;
  } finally {
    void worker.terminate();
  }
}
