// Asks a model for the short title of a conversation. A title is a nicety, so most failures are only logged.
import type {
  ProviderAdapter,
  ProviderRequest,
  ProviderStreamResult,
  StreamRequestInput,
} from "@velmora/shared/types/provider-adapter.ts";
import { readThoughts } from "@velmora/shared/utils/answers/written-thoughts.ts";
import { HTTPError, refusalIn, runStreamAttempt } from "./stream-reader.ts";

const TITLE_TIMEOUT_MS = 60_000;
/** High enough for models that always think first, because their thoughts count as well. */
const TITLE_MAX_TOKENS = 4096;

/** The model to ask, and the whole prompt: instruction and user message. */
export type TitleRequestInput = Pick<StreamRequestInput, "baseUrl" | "apiKey" | "modelId" | "manner"> & {
  prompt: string;
};

/** Streamed, since some providers think only in streams. */
export function buildTitleRequest(adapter: ProviderAdapter, { prompt, ...target }: TitleRequestInput): ProviderRequest {
  return adapter.buildStreamRequest({
    ...target,
    history: [],
    userMessage: prompt,
    readImageAttachments: () => [],
    maxTokens: TITLE_MAX_TOKENS,
  });
}

/**
 * Returns null if there is no title. Throws if the provider is busy, because another attempt would only delay the
 * conversation.
 */
export async function fetchTitle(
  request: ProviderRequest,
  adapter: ProviderAdapter,
  timeoutMs = TITLE_TIMEOUT_MS,
): Promise<string | null> {
  try {
    // The texts stay out of the log, which is kept when their conversation is deleted.
    console.log("[fetchTitle] 发送请求:", request.url, adapter.providerType);
    const signal = AbortSignal.timeout(timeoutMs);
    return parseTitleResponse(await runStreamAttempt({ request, adapter, signal, timeoutMs, onEvent() {} }));
  } catch (error) {
    if (error instanceof HTTPError) console.warn("[fetchTitle] 请求失败:", error.status, error.body.slice(0, 500));
    else console.error("[fetchTitle] 异常:", error);
    if (refusalIn(error)) throw error;
    return null;
  }
}

/**
 * Returns the answer's text, or else the last line of the thoughts. An answer that has reached its limit gives no
 * title.
 */
export function parseTitleResponse({ content, reasoning, stopReason }: ProviderStreamResult): string | null {
  if (stopReason === "max_tokens") return null;
  const { thinking, text } = readThoughts(content);
  const lastThought = `${reasoning}\n${thinking}`.trim().split("\n").at(-1)!.trim();
  return text.trim() || lastThought.replace(/^- /, "").trim() || null;
}
