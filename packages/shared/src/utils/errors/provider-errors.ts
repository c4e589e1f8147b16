// Reads the error texts of model providers. Many end in a tag line with the status, type and code of the failure, which
// tells more than any phrase; the tag is read here and stripped before a text is shown.

export interface ProviderMeta {
  /** Where the tag line begins. */
  index: number;
  status?: string;
  type?: string;
  code?: string;
}

const META_TAG = /^\r?\n\[pi-error-meta(?: status=(\d{3}))?(?: type=([\w.:%-]+))?(?: code=([\w.:%-]+))?\]$/;

/** The tag line, which counts only at the very end of the text. */
export function matchProviderMeta(text: string): ProviderMeta | undefined {
  const tag = text.lastIndexOf("\n[pi-error-meta");
  if (tag < 0) return undefined;
  const index = text[tag - 1] === "\r" ? tag - 1 : tag;
  const match = META_TAG.exec(text.slice(index));
  if (!match) return undefined;
  const [, status, type, code] = match;
  return status || type || code ? { index, status, type, code } : undefined;
}

export function stripProviderMeta(text: string): string {
  return text.slice(0, matchProviderMeta(text)?.index);
}

export function normalizeProviderSignal(signal: string): string;
export function normalizeProviderSignal(signal: string | undefined): string | undefined;
export function normalizeProviderSignal(signal: string | undefined): string | undefined {
  return signal?.toLowerCase().replaceAll("-", "_");
}

export type ProviderErrorKind =
  "service_error" | "rate_limited" | "billing_error" | "invalid_api_key" | "invalid_request";

export interface ProviderErrorClassification {
  /** The text without its tag. */
  body: string;
  status?: number;
  kind?: ProviderErrorKind;
  /** True if the text had a tag. */
  structured: boolean;
  /** The provider refused the content. */
  content: boolean;
}

const BILLING = [
  "insufficient_quota",
  "insufficient_balance",
  "billing_error",
  "billing_hard_limit_reached",
  "quota_exhausted",
];
const AUTH = ["authentication_error", "invalid_api_key"];
const PERMISSION = ["permission_error", "permission_denied"];
const CONTENT = ["content_policy_violation", "content_filter"];

/** For a tag without a status. The first row that has one of the signals decides. */
const KINDS_BY_SIGNAL: [signals: string[], kind: ProviderErrorKind][] = [
  [AUTH, "invalid_api_key"],
  [BILLING, "billing_error"],
  [[...PERMISSION, ...CONTENT, "invalid_request_error", "invalid_parameter", "prompt_too_long"], "invalid_request"],
  [["rate_limit_error", "rate_limit_exceeded", "concurrency_limit", "gateway_concurrency_limit"], "rate_limited"],
  [["overloaded_error", "server_error", "api_error", "stream_read_error", "upstream_error"], "service_error"],
];

const REFUSED = [400, 401, 402, 403, 404, 422];

export function classifyProviderError(text: string): ProviderErrorClassification {
  const meta = matchProviderMeta(text);
  const body = text.slice(0, meta?.index);
  const status = meta ? Number(meta.status ?? 0) : leadingStatus(body);
  const signals = [meta?.type, meta?.code].map(normalizeProviderSignal);
  const signalled = (group: string[]) => signals.some((signal) => signal !== undefined && group.includes(signal));

  const kind = (): ProviderErrorKind | undefined => {
    if (meta && status >= 500 && status < 600) return "service_error";
    if (meta && status === 429) return signalled(BILLING) ? "billing_error" : "rate_limited";
    if (REFUSED.includes(status)) {
      if (status === 401 || signalled(AUTH)) return "invalid_api_key";
      return status === 402 || signalled(BILLING) ? "billing_error" : "invalid_request";
    }
    if (meta && !status) return KINDS_BY_SIGNAL.find(([group]) => signalled(group))?.[1];
    return undefined;
  };
  return { body, status: status || undefined, kind: kind(), structured: Boolean(meta), content: signalled(CONTENT) };
}

const LEADING_STATUS =
  /^\s*(?:(?:HTTP|status(?:Code)?)["']?(?:\s*[:=])?\s*|API Error:\s*|"status"\s*:\s*)?(\d{3})(?=[\s:]|$)/i;

/** Returns the status with which the text begins, or 0. */
function leadingStatus(body: string): number {
  return Number(LEADING_STATUS.exec(withoutProviderName(body))?.[1] ?? 0);
}

/** For the responses protocol the agent loop writes "NAME API error (401): …", with a name that is ours and internal. */
export function withoutProviderName(text: string): string {
  return text.replace(/^[^\n{]{1,200}? API error \((\d{3})\): (?:\1 )?/, "$1: ");
}

/** The sentence inside a provider's JSON; the text itself where there is none. */
export function providerMessage(text: string): string {
  const body = stripProviderMeta(text);
  const start = body.indexOf("{");
  if (start < 0) return text;
  try {
    const reply = JSON.parse(body.slice(start));
    return (
      [reply.error?.message, reply.message, reply.error].find((value) => value && typeof value === "string") ?? text
    );
  } catch {
    return text;
  }
}
