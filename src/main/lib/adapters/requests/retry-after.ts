// A busy service says how long to wait before the next request. The agent loop has its own pause before it repeats a
// request, which is made as long as that.
import type { AgentSession, ExtensionFactory } from "../../agent-loop/agent-loop.ts";

export interface RetryPause {
  settings: AgentSession["settingsManager"];
  /** The pause before the first repetition. It doubles with each further one. */
  baseMs: number;
  /** The longest pause, unless the service asks for a longer one. */
  maxMs: number;
  /** How often the request has been repeated. */
  repeated(): number;
}

export function followRetryAfter({ settings, baseMs, maxMs, repeated }: RetryPause): ExtensionFactory {
  const setPause = (wantedMs: number) => {
    const baseDelayMs = Math.max(baseMs, wantedMs / 2 ** repeated());
    settings.applyOverrides({ retry: { baseDelayMs, maxAgentDelayMs: Math.max(maxMs, wantedMs) } });
  };
  return (api) => {
    api.on("before_provider_request", () => setPause(0));
    api.on("after_provider_response", ({ status, headers }) => {
      if (status >= 400) setPause(readRetryAfter(headers));
    });
  };
}

/** The number of milliseconds. The header has seconds or a date. */
function readRetryAfter(headers: Readonly<Record<string, string>>): number {
  const value = headers["retry-after"] ?? "";
  const seconds = Number(value);
  const wanted = Number.isNaN(seconds) ? Date.parse(value) - Date.now() : seconds * 1000;
  return Math.ceil(wanted) || 0;
}
