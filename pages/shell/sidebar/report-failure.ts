import { toast } from "sonner";
import { getIpcErrorMessage } from "../../rules/errors.ts";

/** Shows why something was refused. True when it worked. */
export async function reportFailure(work: Promise<unknown>, fallback = "工作操作未完成"): Promise<boolean> {
  try {
    await work;
    return true;
  } catch (error) {
    toast.error(getIpcErrorMessage(error, fallback));
    return false;
  }
}
