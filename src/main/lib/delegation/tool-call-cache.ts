// Makes a repeated tool call harmless: the second one gets what the first has created.
import { hash } from "node:crypto";

export interface ToolCallIdempotencyCache<Result> {
  /** A repeated call has the same arguments too: some providers number their calls anew in each turn. */
  getOrCreate(parentSessionId: string, toolCallId: string, create: () => Result, args?: object): Result;
}

/** A failed creation is not kept, so that the call can be tried again. */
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
