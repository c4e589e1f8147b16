// A service that is busy says how long it wants to be left alone. The agent loop repeats a request after a time of its own,
// which then becomes as long.
import type { AgentSession, ExtensionFactory } from "../../agent-loop/agent-loop.ts";

export interface RetryPause {
  settings: AgentSession["settingsManager"];
  /** The usual pause before the first repetition; it doubles with each. */
  baseMs: number;
  /** How often the request has been repeated. */
  repeated(): number;
}

export function followRetryAfter({ settings, baseMs, repeated }: RetryPause): ExtensionFactory {
  const setBase = (baseDelayMs: number) => settings.applyOverrides({ retry: { baseDelayMs } });
  return (api) => {
    api.on("before_provider_request", () => setBase(baseMs));
    api.on("after_provider_response", ({ status, headers }) => {
      if (status >= 400) setBase(Math.max(baseMs, readRetryAfter(headers) / 2 ** repeated()));
    });
  };
}

/** In milliseconds; given in seconds or as a date. */
function readRetryAfter(headers: Readonly<Record<string, string>>): number {
  const value = headers["retry-after"] ?? "";
  const seconds = Number(value);
  const wanted = Number.isNaN(seconds) ? Date.parse(value) - Date.now() : seconds * 1000;
  return Math.ceil(wanted) || 0;
}
