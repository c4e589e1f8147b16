// All that the core and an agent process say to each other. Each side asks and answers over a port that the core hands to
// the process at its start; everything on it is plain data. `src/main/lib/run/process-dialogue.ts` carries the messages.
import type { SDKMessage } from "../types/agent-message.ts";
import type {
  PermissionDecision,
  QueuedMessageOptions,
  QueuedUserMessage,
  SaidMessage,
  SerializedAgentQuery,
  ToolApprovalOptions,
  ToolResult,
} from "../types/agent-runtime.ts";
import type { RetryUpdate } from "../types/agent-stream.ts";

export const AGENT_RUNTIME_PROTOCOL_VERSION = 1;
/** The type of the message that hands the port to a new agent process. */
export const AGENT_RUNTIME_PORT_MESSAGE = "velmora-agent-runtime-port";

interface QueryIds {
  queryId: string;
  sessionId: string;
}

interface Accepted {
  accepted: true;
}

/** The core asks, the agent process answers. */
export interface AgentProcessRequests {
  "runtime.handshake": (hello: { protocolVersion: number; velmoraVersion: string }) => AgentProcessHandshake;
  /** Pauses the query if it still goes on. The process ends after its answer. */
  "runtime.shutdown": () => Accepted;
  "agent.query.start": (query: { queryId: string; input: SerializedAgentQuery }) => Accepted & { queryId: string };
  /** Answered when the query has ended, or with `completed` false if that takes too long. */
  "agent.query.abort": (
    query: QueryIds,
  ) => (Accepted & { queryId: string; completed: boolean }) | { accepted: false; reason: string };
  "agent.query.pause": (query: QueryIds) => { accepted: boolean };
  "agent.query.sendQueuedMessage": (message: {
    sessionId: string;
    message: QueuedUserMessage;
    options: QueuedMessageOptions;
  }) => Accepted;
  "agent.query.setPermissionMode": (change: { sessionId: string; mode: string }) => Accepted;
}

/**
 * The agent process asks, the core answers. What the model has written is not checked yet, so its type is `unknown`
 * here.
 */
export interface CoreRequests {
  /** `toolName` is the display name, such as "Edit". */
  "agent.capability.canUseTool": (call: {
    toolName: string;
    input: unknown;
    options: ToolApprovalOptions;
  }) => PermissionDecision;
  "agent.capability.customTool": (call: { toolName: string; toolCallId: string; input: unknown }) => ToolResult;
  "agent.capability.official_credential": () => string;
  "agent.capability.saidMessages": (request: { limit: number }) => SaidMessage[];
  "agent.capability.codex_oauth_refreshed": (change: { credentials: unknown }) => Accepted;
  "agent.capability.xai_oauth_refreshed": (change: { credentials: unknown }) => Accepted;
}

/** Either side has given up one of its requests. Nobody waits for the answer. */
export const CANCEL_REQUEST = "agent.capability.cancel";

/** The agent process tells the core. */
export type AgentProcessEvent =
  | { method: "runtime.state"; payload: AgentProcessState }
  | { method: "agent.query.event"; payload: { message: SDKMessage } }
  | { method: "agent.query.end"; payload: object }
  | { method: "agent.query.error"; payload: { error: FailureRecord } }
  | { method: "agent.query.callback"; payload: QueryReport };

/** What a query reports beside its messages. Each calls a function of `AgentQueryFunctions`. */
export interface QueryReports {
  session_id: { sdkSessionId: string; sessionFile: string | undefined };
  durable_pending: { pending: boolean };
  pi_entry_bindings: { bindings: Record<string, string> };
  model_resolved: { model: string };
  context_window: { contextWindow: number };
  retry: { update: RetryUpdate };
}

export type QueryReport<Name extends keyof QueryReports = keyof QueryReports> = {
  [Each in Name]: { callback: Each; payload: QueryReports[Each] };
}[Name];

export interface AgentProcessState {
  status: "starting" | "ready" | "stopping";
  bootId: string;
  pid: number;
  /** A query is active. */
  active: boolean;
  /** Requests of the process that wait for their answer. */
  pendingRequests: number;
}

export interface AgentProcessHandshake {
  runtimeVersion: string;
  pid: number;
  /** The requests that the process answers. */
  capabilities: string[];
  state: AgentProcessState;
}

/** An error as plain data. Further members travel with it. */
export interface FailureRecord {
  /** Dotted, such as "runtime.process_exit". */
  code: string;
  message: string;
  name?: string;
  details?: unknown;
  retryable?: boolean;
}

export type AgentProcessMessage = { protocolVersion: typeof AGENT_RUNTIME_PROTOCOL_VERSION } & MessageOrigin &
  MessageBody;

export interface MessageOrigin {
  /** Identifies the agent process, so that messages of an earlier one can be told apart. */
  bootId: string;
  sessionId?: string;
  queryId?: string;
}

/** The events of a query are numbered, from 1 on. */
export type MessageBody =
  | { kind: "request"; requestId: string; method: string; payload?: unknown }
  | { kind: "response"; requestId: string; method: string; ok: true; payload?: unknown }
  | { kind: "response"; requestId: string; method: string; ok: false; error: FailureRecord }
  | ({ kind: "event"; sequence?: number } & AgentProcessEvent);
