// The adapter, as a run sees it: a query goes in, a stream of messages comes out, and meanwhile it can be fed, paused
// and stopped. `PiUtilityAdapter` has each query carried out in an agent process of its own, where `PiAgentAdapter`
// does it.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type {
  AgentQueryData,
  CustomToolDefinition,
  PermissionDecision,
  QueuedMessageOptions,
  QueuedUserMessage,
  SaidMessage,
  ToolApprovalOptions,
} from "@velmora/shared/types/agent-runtime.ts";
import type { RetryUpdate } from "@velmora/shared/types/agent-stream.ts";

export interface AgentAdapter {
  /**
   * Starts nothing until the first message is read. The run has ended when the stream ends; a result alone doesn't end
   * it. If the reader leaves the stream, the run is stopped.
   */
  query(input: AgentQuery): AsyncIterableIterator<SDKMessage>;
  /** Ends the session's run for good. */
  abort(sessionId: string): Promise<void>;
  /** Ends the session's run so that a later query with `durableResume` continues it. */
  pause(sessionId: string): Promise<void>;
  suspendAll(): Promise<void>;
  /**
   * Passes a further user message to the running query. Rejects if there is none that can take it; the message then
   * needs a run of its own. An interrupting message counts as accepted when its turn begins.
   */
  sendQueuedMessage(sessionId: string, message: QueuedUserMessage, options?: QueuedMessageSendOptions): Promise<void>;
  setPermissionMode(sessionId: string, mode: string): Promise<void>;
  /** Called when a query is likely to come soon, so that a process can be started for it. */
  prepare?(): void;
  dispose(): void;
}

export interface QueuedMessageSendOptions extends QueuedMessageOptions {
  /** Called as soon as the run has taken the message. */
  onAccepted?: () => void;
}

export type AgentQuery = AgentQueryData & AgentQueryFunctions & { customTools?: CustomToolDefinition[] };

/**
 * The part of a query that stays in the core. For each of these functions, `PiUtilityAdapter` and the agent process
 * define how it is called from there; the type check reports one that is missing.
 */
export interface AgentQueryFunctions {
  /** Asked before every tool call. Without it, every call is allowed. */
  canUseTool?: CanUseTool;
  /** A new credential for a model request of the official channel. */
  freshOfficialApiKey?: () => Promise<string>;
  /** What the person has said in the session, with the newest first, up to about `limit` characters. */
  saidMessages?: (limit: number) => Promise<SaidMessage[]>;
  /** Waits for a disk that needs some seconds to answer, and shows that. Tells whether it was given up before. */
  awaitFolder?: (path: string, signal?: AbortSignal) => Promise<boolean>;
  /** The agent loop's session id, and its file. */
  onSessionId?: (sdkSessionId: string, sessionFile: string | undefined) => void;
  /** Whether the session has unfinished work that can be resumed. */
  onDurablePending?: (pending: boolean) => void;
  /** Message uuid to the id of its entry in the agent loop's session. */
  onPiEntryBindings?: (bindings: Record<string, string>) => void;
  onModelResolved?: (model: string) => void;
  onContextWindow?: (contextWindow: number) => void;
  onRetry?: (update: RetryUpdate) => void;
  onCodexOAuthCredentialsRefreshed?: (credentials: unknown) => void | Promise<void>;
  onXaiOAuthCredentialsRefreshed?: (credentials: unknown) => void | Promise<void>;
}

export type CanUseTool = (
  /** The display name, such as "Edit". */
  toolName: string,
  input: Record<string, unknown>,
  options: ToolApprovalOptions & { signal: AbortSignal },
) => Promise<PermissionDecision>;

/** How a stopped run is reported. */
export function createAbortError(): Error {
  const error = new Error("Agent 执行已停止");
  error.name = "AbortError";
  return error;
}
