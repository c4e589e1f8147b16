// Runs a task now and shows whether the run has started. Also says that a run continues when its task is paused or
// deleted.
import type { Automation } from "@velmora/shared/types/automation.ts";
import { toast } from "sonner";

const WHERE_IT_RUNS = "可在左侧工作列表查看";

/** Resolves when the run has ended. The caller tells of an error. */
export async function runTaskNow(notice: string, getId: () => Promise<string>): Promise<void> {
  const id = toast.success(notice, { description: WHERE_IT_RUNS });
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
