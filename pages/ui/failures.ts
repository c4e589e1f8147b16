// How a page says that a request has failed: a notice with the core's own sentence, or else with `fallback`.
import { toast } from "sonner";
import { getIpcErrorMessage } from "../rules/errors.ts";

/** Also logs the failure under `tag`. */
export function showFailure(tag: string, error: unknown, fallback: string): void {
  console.error(tag, error);
  toast.error(getIpcErrorMessage(error, fallback));
}

/** The same with a fixed title, and the core's sentence as the second line. */
export function showTitledFailure(tag: string, error: unknown, title: string, fallback = "未知错误"): void {
  console.error(tag, error);
  const reason = getIpcErrorMessage(error, fallback);
  toast.error(title, { description: reason === title ? undefined : reason });
}

/** True when it worked. A refusal that the person may read is no fault of the program, and isn't logged. */
export async function reportFailure(work: Promise<unknown>, fallback = "工作操作未完成"): Promise<boolean> {
  try {
    await work;
    return true;
  } catch (error) {
    toast.error(getIpcErrorMessage(error, fallback));
    return false;
  }
}
