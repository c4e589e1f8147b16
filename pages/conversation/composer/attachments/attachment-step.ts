import { toast } from "sonner";
import { getIpcErrorMessage } from "../../../rules/errors.ts";

/** Runs a change of the attachments, and shows a notice if it fails. */
export async function runAttachmentStep(step: () => Promise<void>): Promise<void> {
  try {
    await step();
  } catch (error) {
    console.error("[WorkAttachments] 附件更新失败:", error);
    toast.error(`附件没能更新：${getIpcErrorMessage(error, "请稍后再试")}`);
  }
}
