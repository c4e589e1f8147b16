// If a tool call is repeated, it gets the result of the first call and creates nothing new.
import { hash } from "node:crypto";

export interface ToolCallIdempotencyCache<Result> {
  /** The arguments must be the same, too: some providers use the same call ids again in each turn. */
  getOrCreate(parentSessionId: string, toolCallId: string, create: () => Result, args?: object): Result;
}

/** A failed call isn't kept, so that it can be repeated. */
export function createToolCallIdempotencyCache<Result>(maxEntries = 512): ToolCallIdempotencyCache<Result> {
  const results = new Map<string, Result>();
  return {
    getOrCreate(parentSessionId, toolCallId, create, args = {}) {
      const callId = toolCallId.trim();
      if (!callId) return create();
      const key = `${parentSessionId}:${callId}:${hash("sha256", JSON.stringify(args))}`;
      if (results.has(key)) return results.get(key)!;
      const result = create();
      results.set(key, result);
      for (const oldest of results.keys()) {
        if (results.size <= maxEntries) break;
        results.delete(oldest);
      }
      return result;
    },
  };
}
