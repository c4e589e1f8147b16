// The results that our own tools give the model.
import type { ToolResult } from "@velmora/shared/types/agent-runtime.ts";
import { normalizePiToolResultDetails, serializePiToolResultPayload } from "./plain-data.ts";

/** The payload as JSON text for the model, and as details for the pages. */
export function createJsonToolResult(payload: unknown): ToolResult {
  const { details, text } = serializePiToolResultPayload(payload);
  return { content: [{ type: "text", text }], details };
}

export function createTextToolResult(text: string, details?: unknown): ToolResult {
  const result: ToolResult = { content: [{ type: "text", text }] };
  return details === undefined ? result : { ...result, details: normalizePiToolResultDetails(details) };
}

/** Ends the agent's turn after this call. */
export function createTerminatingJsonToolResult(payload: unknown): ToolResult {
  return { ...createJsonToolResult(payload), terminate: true };
}
