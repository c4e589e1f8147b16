// Shows notices for failed requests, with the core's error message or with `fallback`.
import { toast } from "sonner";
import { getIpcErrorMessage } from "../rules/errors.ts";

/** Also logs the error with `tag`. */
export function showFailure(tag: string, error: unknown, fallback: string): void {
  console.error(tag, error);
  toast.error(getIpcErrorMessage(error, fallback));
}

/**
 * Like `showFailure`, but with a fixed title and the core's error message below it. A notice with the same `id` is
 * replaced.
 */
export function showTitledFailure(
  tag: string,
  error: unknown,
  title: string,
  fallback = "未知错误",
  id?: string,
): void {
  console.error(tag, error);
  const reason = getIpcErrorMessage(error, fallback);
  toast.error(title, { id, description: reason === title ? undefined : reason });
}

/**
 * Returns whether `work` succeeded. An error message for the person isn't a fault of the program, so it isn't logged.
 */
export async function reportFailure(work: Promise<unknown>, fallback = "工作操作未完成"): Promise<boolean> {
  try {
    await work;
    return true;
  } catch (error) {
    toast.error(getIpcErrorMessage(error, fallback));
    return false;
  }
}
