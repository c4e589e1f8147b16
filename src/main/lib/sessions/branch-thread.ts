// Has a branch of a conversation prepared in a thread of its own: other work goes on meanwhile.
import { once } from "node:events";
import { Worker } from "node:worker_threads";
import { getSdkConfigDir } from "../storage/config-paths.ts";
import type { BranchJob, BranchReplies } from "./branch-worker.ts";

/** Fails with what the thread fails with. */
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
