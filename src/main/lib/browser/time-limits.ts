// Ends a step in a page if it takes too long or the run is stopped.
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { HALTED } from "@velmora/shared/utils/tool-results.ts";
import type { BrowserNews, Tab } from "./model.ts";
import { quotable, shorten } from "./rules/page-elements.ts";

export const DEFAULT_TIMEOUT_MS = 8000;

const LOADS = "可能只是慢，还在载入：请用 BrowserWaitFor 等里面的文字出现，不要重新打开。";
const BUSY = "可能只是正忙：请稍等再观察，多次没有响应再重新打开。";

export class BrowserCdpTimeoutError extends Error {
  override readonly name = "BrowserCdpTimeoutError";

  constructor(method: string, limitMs: number) {
    super(
      `浏览器页面未在 ${Math.ceil(limitMs / 1000)} 秒内响应 ${method}，${method === "Page.navigate" ? LOADS : BUSY}`,
    );
  }
}

export class BrowserOperationAbortedError extends Error {
  override readonly name = "BrowserOperationAbortedError";

  constructor(message = "浏览器操作已停止。已发送的页面指令可能已执行，页面状态请重新观察确认。") {
    super(message);
  }
}

const QUESTION_LENGTH = 200;

/** Only the person can answer a page's dialog. */
export function describeQuestion(message: string): string {
  return `${HALTED.pageAsks}“${quotable(message, QUESTION_LENGTH)}”，请用户在浏览器面板里回答；自己的预览页可以重新打开。`;
}

export function describeDismissal(message: string, hadChoice: boolean): BrowserNews {
  const unanswered = "，用户没有看到，按「取消」处理了。请用户打开浏览器面板，再做这一步，由用户回答。";
  const event = `${HALTED.pageAsks}${hadChoice ? unanswered : "，已关闭。"}`;
  return { event, pageSays: shorten(message, QUESTION_LENGTH) };
}

export function assertNoQuestion(message: string | null): void {
  if (message !== null) throw new BrowserOperationAbortedError(describeQuestion(message));
}

/** `reason` is the error that the agent gets. */
export function endAgentOperations({ agentOperations }: Pick<Tab, "agentOperations">, reason: string): void {
  for (const ending of agentOperations) ending.abort(new BrowserOperationAbortedError(reason));
}

export function throwIfBrowserOperationAborted(signal?: AbortSignal): void {
  if (signal?.aborted) throw toAbortedError(signal);
}

/** The signal's reason, if the code that has ended the step gave one. */
function toAbortedError({ reason }: AbortSignal): BrowserOperationAbortedError {
  return reason instanceof BrowserOperationAbortedError ? reason : new BrowserOperationAbortedError();
}

/** What is said of a step that was made although its effect can't be seen, so that it isn't made again. */
export function describeUnseen(error: unknown): string {
  const isBusy = error instanceof BrowserCdpTimeoutError;
  return `这一步已经完成，但${isBusy ? `网页还没有回应，${BUSY}` : `没有看到结果：${errorMessage(error)}`}`;
}

/** The step itself isn't cancelled. If it answers later, that is ignored. */
export async function withBrowserCdpTimeout<Result>(
  step: () => Promise<Result>,
  label: string,
  limitMs = DEFAULT_TIMEOUT_MS,
  signal?: AbortSignal,
): Promise<Result> {
  throwIfBrowserOperationAborted(signal);
  const { promise: cutOff, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => reject(new BrowserCdpTimeoutError(label, limitMs)), limitMs);
  const onAbort = () => signal && reject(toAbortedError(signal));
  signal?.addEventListener("abort", onAbort);
  try {
    return await Promise.race([cutOff, step()]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", onAbort);
  }
}
