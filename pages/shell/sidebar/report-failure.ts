import { toast } from "sonner";
import { getIpcErrorMessage } from "../../rules/errors.ts";

/** Shows why something was refused. What the system itself said of it is for the log. */
export function tellFailure(error: unknown, fallback: string): void {
  console.error(`[工作台] ${fallback}:`, error);
  toast.error(getIpcErrorMessage(error, fallback));
}

/** True when it worked. */
export async function reportFailure(work: Promise<unknown>, fallback = "工作操作未完成"): Promise<boolean> {
  try {
    await work;
    return true;
  } catch (error) {
    tellFailure(error, fallback);
    return false;
  }
}
