import { toast } from "sonner";
import { getIpcErrorMessage } from "../../rules/errors.ts";

/** Logs a failure under `tag`, and shows the core's sentence, or else `fallback`. */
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

export function openInBrowser(address: string): void {
  pageBridge.openExternal(address).catch((error) => showFailure("[市场] 打开链接失败:", error, "链接没能打开"));
}
