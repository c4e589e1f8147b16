// How a step in a page ends when it does not end by itself: its time is up, or the run is stopped.

export const DEFAULT_TIMEOUT_MS = 8000;

export class BrowserCdpTimeoutError extends Error {
  override readonly name = "BrowserCdpTimeoutError";

  constructor(method: string, limitMs: number) {
    super(`浏览器页面未在 ${Math.ceil(limitMs / 1000)} 秒内响应 ${method}，请稍后重试或重新加载页面。`);
  }
}

export class BrowserOperationAbortedError extends Error {
  override readonly name = "BrowserOperationAbortedError";

  constructor() {
    super("浏览器操作已停止。已发送的页面指令可能已执行，页面状态请重新观察确认。");
  }
}

export function throwIfBrowserOperationAborted(signal?: AbortSignal): void {
  if (signal?.aborted) throw new BrowserOperationAbortedError();
}

/** The step itself goes on; a late answer is ignored. */
export async function withBrowserCdpTimeout<Result>(
  step: () => Promise<Result>,
  label: string,
  limitMs = DEFAULT_TIMEOUT_MS,
  signal?: AbortSignal,
): Promise<Result> {
  throwIfBrowserOperationAborted(signal);
  const { promise: cutOff, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(() => reject(new BrowserCdpTimeoutError(label, limitMs)), limitMs);
  const onAbort = () => reject(new BrowserOperationAbortedError());
  signal?.addEventListener("abort", onAbort);
  try {
    return await Promise.race([cutOff, step()]);
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", onAbort);
  }
}
