// All messages between the core and an agent process. Each side sends requests and answers through a port, which the
// core gives to the process at its start. All messages are plain data. The code in
// `src/main/lib/run/process-dialogue.ts` sends and receives them.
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
/** The type of the message with which a new agent process gets the port. */
export const AGENT_RUNTIME_PORT_MESSAGE = "velmora-agent-runtime-port";

interface QueryIds {
  queryId: string;
  sessionId: string;
}

interface Accepted {
  accepted: true;
}

/** Requests of the core, which the agent process answers. */
export interface AgentProcessRequests {
  "runtime.handshake": (hello: { protocolVersion: number; velmoraVersion: string }) => AgentProcessHandshake;
  /** Pauses the query if it is still running. The process ends after it has answered. */
  "runtime.shutdown": () => Accepted;
  "agent.query.start": (query: { queryId: string; input: SerializedAgentQuery }) => Accepted & { queryId: string };
  /** Answered when the query has ended. If that takes too long, `completed` is false. */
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
 * Requests of the agent process, which the core answers. What the model has written isn't checked yet, so its type is
 * `unknown` here.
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
  /** Answered when the path's disk answers, or has been silent for long; at once if the core has waited for it before. */
  "agent.capability.awaitFolder": (request: { path: string }) => { wasGivenUp: boolean };
  "agent.capability.codex_oauth_refreshed": (change: { credentials: unknown }) => Accepted;
  "agent.capability.xai_oauth_refreshed": (change: { credentials: unknown }) => Accepted;
}

/** Tells the other side that a request was given up, so that nobody waits for its answer. */
export const CANCEL_REQUEST = "agent.capability.cancel";

/** Messages from the agent process that the core doesn't answer. */
export type AgentProcessEvent =
  | { method: "runtime.state"; payload: AgentProcessState }
  | { method: "agent.query.event"; payload: { message: SDKMessage } }
  | { method: "agent.query.end"; payload: object }
  | { method: "agent.query.error"; payload: { error: FailureRecord } }
  | { method: "agent.query.callback"; payload: QueryReport };

/** What a query reports in addition to its messages. Each report calls a function of `AgentQueryFunctions`. */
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
  /** True while a query is running. */
  active: boolean;
  /** How many requests of the process itself aren't answered yet. */
  pendingRequests: number;
}

export interface AgentProcessHandshake {
  runtimeVersion: string;
  pid: number;
  /** The requests that the process answers. */
  capabilities: string[];
  state: AgentProcessState;
}

/** An error as plain data. Other members that it has are also sent. */
export interface FailureRecord {
  /** Consists of parts, such as "runtime.process_exit". */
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
