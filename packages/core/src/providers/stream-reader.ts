// Sends an adapter's request and reads the streamed answer, event by event. A failure is repeated only while the caller has
// seen nothing of the answer, so that it never sees an answer twice.

import type {
  ProviderAdapter,
  ProviderRequest,
  ProviderStreamEvent,
  ProviderStreamResult,
} from "@velmora/shared/types/provider-adapter.ts";
import { errorMessage } from "@velmora/shared/utils/error-message.ts";
import { type ModelRefusal, readRefusal } from "@velmora/shared/utils/errors/model-refusal.ts";
import { redactKeys } from "@velmora/shared/utils/secrets.ts";
import { AnswerCollector } from "./answer-collector.ts";

export interface StreamSSEOptions {
  request: ProviderRequest;
  /** The adapter that built the request. */
  adapter: ProviderAdapter;
  onEvent(event: ProviderStreamEvent): void;
  signal?: AbortSignal;
  /** Without it, the global fetch at the time of the call is used. */
  fetchFn?: typeof fetch;
  /** The longest wait until the answer begins. */
  timeoutMs?: number;
  /** Called when the provider is busy and the request is to be repeated later. */
  onBusy?(refusal: ModelRefusal, delayMs: number): void;
}

/** A photo may be on its way for a minute, and free models have queues. */
const FIRST_BYTE_TIMEOUT_MS = 120_000;
/** The longest that a timer takes, for servers of the person's own. Whoever hangs up makes them load the model anew. */
export const NO_TIMEOUT_MS = 2 ** 31 - 1;
const MAX_ATTEMPTS = 5;
/** Whoever has twice said nothing for so long won't answer soon. */
const MOST_SILENCES = 2;
const FIRST_DELAY_MS = 1000;
const MAX_DELAY_MS = 8000;
const MAX_TOTAL_DELAY_MS = 30_000;
const JITTER = 0.2;
const RETRIED_STATUSES = [408, 425, 429];

/** The provider refused the request. */
export class HTTPError extends Error {
  override readonly name = "HTTPError";
  readonly status: number;
  /** The provider's answer, without keys. */
  readonly body: string;

  constructor(providerType: string, status: number, body: string) {
    super(readRefusal(body)?.message ?? `${providerType} API 错误 (${status}): ${body.slice(0, 300)}`);
    this.status = status;
    this.body = body;
  }
}

/** The provider reported a failure in the middle of its answer. */
export class ProviderStreamError extends Error {
  override readonly name = "ProviderStreamError";
}

export async function streamSSE(options: StreamSSEOptions, sleep = sleepWithAbort): Promise<ProviderStreamResult> {
  const { signal, onEvent } = options;
  let waited = 0;
  let silences = 0;
  for (let attempt = 1; ; attempt++) {
    let hasAnswered = false;
    try {
      return await runStreamAttempt({
        ...options,
        onEvent: (event) => {
          hasAnswered = true;
          onEvent(event);
        },
      });
    } catch (error) {
      if ((error as Error).name === "TimeoutError") silences++;
      const isLast = attempt === MAX_ATTEMPTS || silences === MOST_SILENCES;
      const isFinal = signal?.aborted || hasAnswered || !isRetriableError(error) || isLast;
      const ownDelay = isFinal ? 0 : getSSERetryDelayMs(attempt, waited);
      if (ownDelay === 0) throw error;
      waited += ownDelay;
      const refusal = refusalIn(error);
      const delay = Math.max(ownDelay, (refusal?.seconds ?? 0) * 1000);
      if (refusal) options.onBusy?.(refusal, delay);
      const reason = errorMessage(error);
      console.warn(`[streamSSE] 首字节前出错，${delay}ms 后第 ${attempt} 次重试: ${reason}`);
      await sleep(delay, signal);
    }
  }
}

export async function runStreamAttempt(options: StreamSSEOptions): Promise<ProviderStreamResult> {
  const { adapter, onEvent } = options;
  const response = await sendRequest(options);
  if (!response.ok) {
    const text = await response.text().catch(() => "");
    throw new HTTPError(adapter.providerType, response.status, redactKeys(text));
  }
  if (!response.body) throw new Error("响应体为空");

  const answer = new AnswerCollector();
  for await (const payload of readPayloads(response.body)) {
    for (const event of adapter.parseSSELine(payload)) {
      if (event.type === "error") throw new ProviderStreamError(event.error);
      answer.accept(event);
      onEvent(event);
    }
  }
  const result = answer.result();
  onEvent({ type: "done", stopReason: result.stopReason });
  return result;
}

async function sendRequest(options: StreamSSEOptions): Promise<Response> {
  const { request, signal, fetchFn = fetch, timeoutMs = FIRST_BYTE_TIMEOUT_MS } = options;
  const firstByte = new AbortController();
  const timer = setTimeout(() => firstByte.abort(new DOMException("First byte timeout", "TimeoutError")), timeoutMs);
  try {
    return await fetchFn(request.url, {
      method: "POST",
      headers: request.headers,
      body: request.body,
      signal: signal ? AbortSignal.any([signal, firstByte.signal]) : firstByte.signal,
    });
  } finally {
    clearTimeout(timer);
  }
}

/** The payloads of the "data:" lines, each as soon as its line is complete. */
async function* readPayloads(body: ReadableStream<Uint8Array>): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let unfinished = "";
  for await (const chunk of body) {
    const lines = decoder.decode(chunk, { stream: true }).split("\n");
    lines[0] = unfinished + lines[0];
    unfinished = lines.pop()!;
    for (const line of lines) {
      const payload = line.startsWith("data:") ? line.slice("data:".length).trim() : "";
      if (payload && payload !== "[DONE]") yield payload;
    }
  }
}

export function refusalIn(error: unknown): ModelRefusal | undefined {
  return error instanceof HTTPError ? readRefusal(error.body) : undefined;
}

export function isRetriableError(error: unknown): boolean {
  if (error instanceof ProviderStreamError) return false;
  const refusal = refusalIn(error);
  if (refusal) return refusal.cause === "busy";
  if (error instanceof HTTPError) return error.status >= 500 || RETRIED_STATUSES.includes(error.status);
  return (error as Error | undefined)?.name !== "AbortError";
}

/** Returns how long to wait before the next attempt, or 0 if there must be none. */
export function getSSERetryDelayMs(attempt: number, waited: number, random = Math.random): number {
  const left = MAX_TOTAL_DELAY_MS - waited;
  if (left <= 0) return 0;
  const base = Math.min(FIRST_DELAY_MS * 2 ** (attempt - 1), MAX_DELAY_MS);
  const jitter = base * JITTER * (2 * random() - 1);
  return Math.min(Math.max(Math.round(base + jitter), 0), left);
}

export function sleepWithAbort(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const abort = () => {
      clearTimeout(timer);
      reject(new DOMException("Aborted", "AbortError"));
    };
    const timer = setTimeout(() => {
      signal?.removeEventListener("abort", abort);
      resolve();
    }, ms);
    if (signal?.aborted) abort();
    else signal?.addEventListener("abort", abort, { once: true });
  });
}
