// Asks a model for the short title of a conversation. A title is a nicety, so a failure is logged and never thrown.
import type { ProviderAdapter, ProviderRequest } from "@velmora/shared/types/provider-adapter.ts";
import { redactApiKeys } from "@velmora/shared/utils/log-redaction.ts";

const TITLE_TIMEOUT_MS = 60_000;

/** Null when there is no title. Without `fetchFn`, the global fetch at the time of the call is used. */
export async function fetchTitle(
  request: ProviderRequest,
  adapter: ProviderAdapter,
  fetchFn: typeof fetch = (input, init) => fetch(input, init),
  timeoutMs = TITLE_TIMEOUT_MS,
): Promise<string | null> {
  const { url, headers, body } = request;
  const { providerType } = adapter;
  try {
    console.log("[fetchTitle] 发送请求:", url, providerType, body.slice(0, 200));
    const signal = AbortSignal.timeout(timeoutMs);
    const response = await fetchFn(url, { method: "POST", headers, body, signal });
    console.log("[fetchTitle] 收到响应:", response.status, response.statusText, response.ok);
    if (!response.ok) {
      const text = await response.text().catch(() => "unknown");
      console.warn("[fetchTitle] 请求失败:", response.status, redactApiKeys(text.slice(0, 500)));
      return null;
    }
    const answer: unknown = await response.json();
    console.log("[fetchTitle] 解析响应体:", providerType, JSON.stringify(answer).slice(0, 500));
    const title = adapter.parseTitleResponse(answer);
    console.log("[fetchTitle] 解析标题结果:", title);
    return title;
  } catch (error) {
    console.error("[fetchTitle] 异常:", error);
    return null;
  }
}
