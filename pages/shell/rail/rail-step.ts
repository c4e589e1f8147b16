import { toast } from "sonner";
import { getIpcErrorMessage } from "../../rules/errors.ts";

/** Runs an action of the file panel, and shows a notice if it fails. */
export async function runRailStep(step: () => Promise<unknown>): Promise<void> {
  try {
    await step();
  } catch (error) {
    console.error("[项目目录] 操作失败:", error);
    toast.error(`资料没能更新：${getIpcErrorMessage(error, "请稍后再试")}`);
  }
}
