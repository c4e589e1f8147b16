// Building and checking the messages between the core and an agent process.
import {
  AGENT_RUNTIME_BOOTSTRAP_ID,
  AGENT_RUNTIME_PROTOCOL_VERSION,
  type AgentRuntimeEnvelope,
  type AgentRuntimeError,
  type AgentRuntimeMethod,
} from "../types/agent-runtime.ts";
import { isRecord } from "./is-record.ts";

declare const crypto: { randomUUID(): string };

export function createAgentRuntimeRequest(
  method: AgentRuntimeMethod,
  payload?: unknown,
  context: { sessionId?: string; queryId?: string } = {},
  bootId: string = AGENT_RUNTIME_BOOTSTRAP_ID,
): AgentRuntimeEnvelope & { requestId: string } {
  return {
    protocolVersion: AGENT_RUNTIME_PROTOCOL_VERSION,
    bootId,
    kind: "request",
    requestId: crypto.randomUUID(),
    method,
    ...(payload !== undefined && { payload }),
    ...(context.sessionId && { sessionId: context.sessionId }),
    ...(context.queryId && { queryId: context.queryId }),
  };
}

export function createAgentRuntimeResponse(
  request: AgentRuntimeEnvelope,
  result: { payload?: unknown; error?: AgentRuntimeError },
  bootId: string = request.bootId,
): AgentRuntimeEnvelope {
  return {
    protocolVersion: AGENT_RUNTIME_PROTOCOL_VERSION,
    bootId,
    kind: "response",
    requestId: request.requestId,
    method: request.method,
    ...(result.payload !== undefined && { payload: result.payload }),
    ...(request.sessionId && { sessionId: request.sessionId }),
    ...(request.queryId && { queryId: request.queryId }),
    ok: !result.error,
    ...(result.error && { error: result.error }),
  };
}

/** Whatever does not pass this test is dropped without an answer. */
export function isAgentRuntimeEnvelope(value: unknown): value is AgentRuntimeEnvelope {
  const envelope = value as AgentRuntimeEnvelope | null | undefined;
  return (
    envelope?.protocolVersion === AGENT_RUNTIME_PROTOCOL_VERSION &&
    typeof envelope.bootId === "string" &&
    typeof envelope.method === "string" &&
    ["request", "response", "event"].includes(envelope.kind)
  );
}

export function isAgentRuntimeError(value: unknown): value is AgentRuntimeError {
  const error = value as AgentRuntimeError | null | undefined;
  return typeof error?.code === "string" && typeof error.message === "string";
}

/** Any failure as plain data. A code given further down survives every hop. */
export function serializeAgentRuntimeError(value: unknown, fallbackCode = "runtime.internal_error"): AgentRuntimeError {
  if (isAgentRuntimeError(value)) return toPlainError(value);
  if (value instanceof Error) {
    return {
      code: fallbackCode,
      message: value.message || value.name,
      ...(value.stack && { details: { stack: value.stack } }),
    };
  }
  if (typeof value === "string") return { code: fallbackCode, message: value, details: value };
  return { code: fallbackCode, message: "Unknown runtime error", details: value };
}

/** An error that carries the record's members, so that callers further up can test its code. */
export function toError(record: AgentRuntimeError): Error & AgentRuntimeError {
  return Object.assign(new Error(record.message), record);
}

/** A payload's members; none when it is no record. */
export function toPayload(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

/** A thrown error loses its own message when it is copied to another process; a record keeps it. */
function toPlainError(error: AgentRuntimeError): AgentRuntimeError {
  return { ...error, code: error.code, message: error.message };
}
