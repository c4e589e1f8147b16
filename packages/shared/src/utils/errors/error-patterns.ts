// Recognises failures by the words of their texts. Error texts can be megabytes long, so every test here takes one pass.

export const TRANSIENT_NETWORK_PATTERN = new RegExp(
  [
    "terminated",
    "socket hang up",
    "ECONNRESET",
    "ETIMEDOUT",
    "ECONNABORTED",
    "EPIPE",
    "ENOTFOUND",
    "EAI_AGAIN",
    "ECONNREFUSED",
    "fetch failed",
    "failed to fetch",
    "network error",
    "peer closed connection",
    "connection error",
    "connection closed",
    "connection reset",
    "other side closed",
    "incomplete chunked read",
    "AbortError",
    "operation was aborted",
    "request was aborted",
    "timed out",
    "stream closed prematurely",
    "stream ended prematurely",
    "stream disconnected prematurely",
    "premature close",
    "stream ended before (?:a )?(?:terminal event|terminal response event|message_stop)",
  ].join("|"),
  "i",
);

const MALFORMED_RESPONSE_PATTERN =
  /JSON Parse error|Unable to parse JSON|Unexpected end of JSON input|Unexpected non-whitespace character after JSON|is not valid JSON/i;

export function isTransientNetworkError(message?: string, stderr?: string): boolean {
  return [message, stderr].some((text) => text && TRANSIENT_NETWORK_PATTERN.test(text));
}

/** The provider's answer broke off or was no JSON. */
export function isMalformedResponseError(message?: string, stderr?: string): boolean {
  return [message, stderr].some(
    (text) => text && (MALFORMED_RESPONSE_PATTERN.test(text) || hasOnOneLine(text, "unexpected token", "json")),
  );
}

/** The agent loop's session file is gone: the run can start without it. */
export function isSessionNotFoundError(...texts: (string | undefined)[]): boolean {
  return texts.some((text) => /noconversationfound(?:with)?session/i.test(text?.replace(/\s+/g, "") ?? ""));
}

export const PROMPT_TOO_LONG_PATTERNS = [
  "prompt is too long",
  "prompt_too_long",
  "input is too long",
  "prompt too long",
  "prompt exceeds max length",
  "range of input length",
  "input token count",
  "too large for model",
  "context_length_exceeded",
  "maximum context length",
  "context length",
  "context window",
  "maximum context",
  "token limit",
  "too many tokens",
  "exceed_context_size",
  "available context size",
  "maximum model length",
  "max_seq_len",
  "max_new_tokens` must be",
  "tokens_limit_reached",
  "exceeds the model",
  "exceed the model",
];

/** Ignores values that aren't texts. */
export function isPromptTooLongError(...texts: unknown[]): boolean {
  const joined = texts
    .filter((text) => typeof text === "string")
    .join(" ")
    .toLowerCase();
  return PROMPT_TOO_LONG_PATTERNS.some((pattern) => joined.includes(pattern));
}

const AGENT_LOOP_PACKAGE = /@earendil-works\/pi-(?:coding-agent|agent-core|ai)\b/i;

/** The agent-loop library could not be loaded. */
export function isRuntimeNotFoundError(text: string): boolean {
  const failed = /cannot find module|module not found|err_module_not_found|failed to (?:load|resolve)/i;
  return failed.test(text) && AGENT_LOOP_PACKAGE.test(text);
}

/**
 * True when the second text follows the first within one line. Both are given in lower case. As a pattern with ".*"
 * between them, this would take minutes on a long line that repeats the first.
 */
export function hasOnOneLine(text: string, first: string, second: string): boolean {
  return text
    .toLowerCase()
    .split(/[\n\r\u2028\u2029]/)
    .some((line) => {
      const start = line.indexOf(first);
      return start >= 0 && line.includes(second, start + first.length);
    });
}
