// Runs a task now and shows whether the run has started. Also says that a run continues when its task is paused or
// deleted.
import type { Automation } from "@velmora/shared/types/automation.ts";
import { toast } from "sonner";
import { hasRunLimit } from "./automation-texts.ts";

type Limited = Parameters<typeof hasRunLimit>[0];

const WHERE_IT_RUNS = "可在左侧工作列表查看。";
/** Otherwise, a person who only tries a task would miss its last planned run. */
export const COUNTS_TOWARD_LIMIT = "这一次也计入运行次数上限。";

/** Resolves when the run has ended. The caller tells of an error. */
export async function runTaskNow(notice: string, task: Limited, getId: () => Promise<string>): Promise<void> {
  const id = toast.success(notice, { description: WHERE_IT_RUNS + (hasRunLimit(task) ? COUNTS_TOWARD_LIMIT : "") });
  try {
    const { status, skipReason } = await pageBridge.runAutomationNow(await getId());
    if (status === "skipped") toast.info("这次没有运行", { id, description: skipReason });
  } catch (error) {
    toast.dismiss(id);
    throw error;
  }
}

/** Pausing or deleting a task doesn't stop its current run. */
export function noteOnRun({ openRun }: Automation): { description?: string } {
  return openRun ? { description: "正在进行的这一次会继续做完，可以在它的工作里停止。" } : {};
}
