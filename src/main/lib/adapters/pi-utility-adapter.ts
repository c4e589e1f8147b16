// Runs every query in an agent process of its own. What can't cross the boundary (approvals, the execution of custom
// tools, fresh credentials, callbacks) stays here and is served to the process as requests and events.

import { randomUUID } from "node:crypto";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import {
  AGENT_RUNTIME_METHODS,
  type AgentRuntimeEnvelope,
  type AgentRuntimeError,
  type CustomToolDefinition,
  type CustomToolDescriptor,
  type QueuedUserMessage,
  type SerializedAgentQuery,
  type ToolApprovalOptions,
} from "@velmora/shared/types/agent-runtime.ts";
import type { RetryUpdate } from "@velmora/shared/types/agent-stream.ts";
import { serializeAgentRuntimeError, toError, toPayload } from "@velmora/shared/utils/agent-runtime.ts";
import type { Utility } from "../../../host/host.ts";
import type { AgentAdapter, AgentQuery, AgentQueryFunctions, QueuedMessageSendOptions } from "../run/agent-adapter.ts";
import type { AgentProcessClient } from "../run/agent-process-client.ts";
import { createQueryStream, type MessageSink } from "../run/query-stream.ts";
import { SpareProcess } from "../run/spare-process.ts";
import { getAgentDataDir } from "../storage/config-paths.ts";

const ABORT_TIMEOUT_MS = 5_000;

interface PendingQuery {
  queryId: string;
  sessionId: string;
  input: AgentQuery;
  client: AgentProcessClient;
  sink: MessageSink<SDKMessage>;
  /** Settles when the process has taken the query. */
  started: Promise<boolean>;
  /** The process has ended or is about to, so it gets no further requests. */
  runtimeFailed: boolean;
  /** The approvals and tool calls that are being carried out for the process, by request id. */
  serving: Map<string, AbortController>;
}

/** How each function of a query reaches the process. A new one must be added here, and in `src/utility`. */
const CROSSES_AS: Record<keyof AgentQueryFunctions, "request" | "callback"> = {
  canUseTool: "request",
  freshOfficialApiKey: "request",
  saidMessages: "request",
  onCodexOAuthCredentialsRefreshed: "request",
  onXaiOAuthCredentialsRefreshed: "request",
  onSessionId: "callback",
  onDurablePending: "callback",
  onPiEntryBindings: "callback",
  onModelResolved: "callback",
  onContextWindow: "callback",
  onRetry: "callback",
};

/** What the process reports beside its messages, by the name that it uses. */
const CALLBACKS: Record<string, (query: AgentQuery, payload: Record<string, unknown>) => void> = {
  session_id: (query, { sdkSessionId, sessionFile }) =>
    query.onSessionId?.(String(sdkSessionId ?? ""), sessionFile as string | undefined),
  durable_pending: (query, { pending }) => query.onDurablePending?.(pending === true),
  pi_entry_bindings: (query, { bindings }) => query.onPiEntryBindings?.(toPayload(bindings) as Record<string, string>),
  model_resolved: (query, { model }) => query.onModelResolved?.(String(model)),
  context_window: (query, { contextWindow }) => query.onContextWindow?.(Number(contextWindow ?? 0)),
  retry: (query, { update }) => query.onRetry?.(update as RetryUpdate),
};

export class PiUtilityAdapter implements AgentAdapter {
  readonly #spare: SpareProcess;
  readonly #queries = new Map<string, PendingQuery>();

  constructor(utility: Utility) {
    this.#spare = new SpareProcess(utility);
  }

  prepare(): void {
    this.#spare.prepare();
  }

  query(input: AgentQuery): AsyncIterableIterator<SDKMessage> {
    let pending: PendingQuery;
    return createQueryStream<SDKMessage>({
      start: (sink) => {
        pending = this.#start(input, sink);
      },
      cleanUp: () => this.#finish(pending),
    });
  }

  async abort(sessionId: string): Promise<void> {
    await Promise.all(this.#queriesOf(sessionId).map((pending) => this.#abortQuery(pending)));
  }

  async pause(sessionId: string): Promise<void> {
    const pending = this.#queriesOf(sessionId)[0];
    if (!pending || !(await pending.started)) return;
    await pending.client.sendRequest(
      AGENT_RUNTIME_METHODS.QUERY_PAUSE,
      { queryId: pending.queryId, sessionId },
      { queryId: pending.queryId },
    );
  }

  async suspendAll(): Promise<void> {
    const sessionIds = new Set([...this.#queries.values()].map((pending) => pending.sessionId));
    await Promise.all([...sessionIds].map((sessionId) => this.pause(sessionId)));
  }

  async sendQueuedMessage(
    sessionId: string,
    message: QueuedUserMessage,
    { onAccepted, ...options }: QueuedMessageSendOptions = {},
  ): Promise<void> {
    const pending = this.#queriesOf(sessionId)[0];
    if (!pending || !(await pending.started)) throw new Error("当前会话没有正在运行的 Agent");
    await pending.client.sendRequest(
      AGENT_RUNTIME_METHODS.QUERY_SEND_QUEUED_MESSAGE,
      { sessionId, message, options },
      // No time limit: an interrupting message may have to wait for a compaction. After a time-out it would still be
      // answered.
      { queryId: pending.queryId, timeoutMs: Number.POSITIVE_INFINITY },
    );
    onAccepted?.();
  }

  async setPermissionMode(sessionId: string, mode: string): Promise<void> {
    const pending = this.#queriesOf(sessionId)[0];
    if (!pending || !(await pending.started)) return;
    await pending.client.sendRequest(
      AGENT_RUNTIME_METHODS.QUERY_SET_PERMISSION_MODE,
      { sessionId, mode },
      { queryId: pending.queryId },
    );
  }

  dispose(): void {
    this.#spare.end();
    for (const pending of this.#queries.values()) this.#fail(pending, new Error("Agent utility stopped"));
    this.#queries.clear();
  }

  #queriesOf(sessionId: string): PendingQuery[] {
    return [...this.#queries.values()].filter((pending) => pending.sessionId === sessionId);
  }

  #start(input: AgentQuery, sink: MessageSink<SDKMessage>): PendingQuery {
    const queryId = randomUUID();
    const { sessionId } = input;
    const client = this.#spare.take();
    client.assignTo(sessionId);
    const started = Promise.withResolvers<boolean>();
    const pending: PendingQuery = {
      queryId,
      sessionId,
      input,
      client,
      sink,
      started: started.promise,
      runtimeFailed: false,
      serving: new Map(),
    };
    this.#queries.set(queryId, pending);
    client.setRequestHandler((request) => this.#serve(pending, request));
    client.onEvent((event) => this.#handleEvent(pending, event));
    const payload = { queryId, input: serializeQueryInput(input) };
    client.call(AGENT_RUNTIME_METHODS.QUERY_START, payload, { queryId }).then(
      () => started.resolve(true),
      (error) => {
        started.resolve(false);
        sink.fail(error);
      },
    );
    return pending;
  }

  /** The stream has ended, or its reader has left: the run ends with it. */
  async #finish(pending: PendingQuery): Promise<void> {
    this.#queries.delete(pending.queryId);
    stopServing(pending);
    if (pending.client.isReady && !pending.runtimeFailed && (await pending.started)) {
      // After a normal end the process answers that there is no such query.
      await this.#sendAbort(pending).catch(() => {});
    }
    await pending.client.stop();
  }

  async #abortQuery(pending: PendingQuery): Promise<void> {
    stopServing(pending);
    if (!(await pending.started)) return;
    try {
      const answer = (await this.#sendAbort(pending)) as { completed?: boolean };
      if (answer.completed === false) {
        this.#fail(pending, new Error("停止 Agent 超时，已关闭卡住的运行时"));
      }
    } catch (error) {
      console.error(`[PiUtilityAdapter] abort failed: sessionId=${pending.sessionId}`, error);
      this.#fail(pending, error);
    }
    await pending.client.stop();
    // Usually the run has ended by itself before the answer came. This only matters if the process didn't know the
    // query.
    pending.sink.end();
  }

  #sendAbort({ client, queryId, sessionId }: PendingQuery): Promise<unknown> {
    const options = { queryId, timeoutMs: ABORT_TIMEOUT_MS };
    return client.sendRequest(AGENT_RUNTIME_METHODS.QUERY_ABORT, { queryId, sessionId }, options);
  }

  #fail(pending: PendingQuery, error: unknown): void {
    if (pending.runtimeFailed) return;
    pending.runtimeFailed = true;
    stopServing(pending);
    pending.sink.fail(error);
    void pending.client.stop();
  }

  async #serve(pending: PendingQuery, request: AgentRuntimeEnvelope): Promise<unknown> {
    const payload = toPayload(request.payload);
    if (request.method === AGENT_RUNTIME_METHODS.CAPABILITY_CANCEL) {
      pending.serving.get(String(payload.requestId))?.abort();
      return { accepted: true };
    }
    if (payload.queryId !== pending.queryId || !this.#queries.has(pending.queryId) || pending.runtimeFailed) {
      throw new Error(`No active Agent query: ${payload.queryId ?? "unknown"}`);
    }
    const { input, sessionId } = pending;
    switch (request.method) {
      case AGENT_RUNTIME_METHODS.CAPABILITY_OFFICIAL_CREDENTIAL:
        if (!input.freshOfficialApiKey) throw new Error("No personal central credential handler");
        return input.freshOfficialApiKey();
      case AGENT_RUNTIME_METHODS.CAPABILITY_SAID_MESSAGES:
        return (await input.saidMessages?.(Number(payload.limit))) ?? [];
      case AGENT_RUNTIME_METHODS.CAPABILITY_CAN_USE_TOOL: {
        const { canUseTool } = input;
        if (!canUseTool) throw new Error(`No canUseTool handler: ${sessionId}`);
        const options = toPayload(payload.options) as unknown as ToolApprovalOptions;
        return this.#serveUntilCancelled(pending, request, (signal) =>
          canUseTool(String(payload.toolName), toPayload(payload.input), { ...options, signal }),
        );
      }
      case AGENT_RUNTIME_METHODS.CAPABILITY_CUSTOM_TOOL: {
        const tool = input.customTools?.find((candidate) => candidate.name === payload.toolName);
        if (!tool) throw new Error(`No custom tool handler: ${payload.toolName}`);
        return this.#serveUntilCancelled(pending, request, (signal) =>
          tool.execute(String(payload.toolCallId), toPayload(payload.input), signal),
        );
      }
      case AGENT_RUNTIME_METHODS.CAPABILITY_CODEX_OAUTH_REFRESHED:
        await input.onCodexOAuthCredentialsRefreshed?.(payload.credentials);
        return { accepted: true };
      case AGENT_RUNTIME_METHODS.CAPABILITY_XAI_OAUTH_REFRESHED:
        await input.onXaiOAuthCredentialsRefreshed?.(payload.credentials);
        return { accepted: true };
      default:
        throw new Error(`Unsupported Agent runtime request: ${request.method}`);
    }
  }

  async #serveUntilCancelled<Result>(
    pending: PendingQuery,
    request: AgentRuntimeEnvelope,
    serve: (signal: AbortSignal) => Promise<Result>,
  ): Promise<Result> {
    const requestId = String(request.requestId);
    const controller = new AbortController();
    pending.serving.set(requestId, controller);
    try {
      return await serve(controller.signal);
    } finally {
      pending.serving.delete(requestId);
    }
  }

  #handleEvent(pending: PendingQuery, event: AgentRuntimeEnvelope): void {
    const payload = toPayload(event.payload);
    if (event.method === AGENT_RUNTIME_METHODS.EVENT_CRASHED) this.#fail(pending, toQueryError(event.payload));
    if ((event.queryId ?? payload.queryId) !== pending.queryId) return;
    switch (event.method) {
      case AGENT_RUNTIME_METHODS.EVENT_QUERY:
        if (typeof payload.message === "object" && payload.message) pending.sink.push(payload.message as SDKMessage);
        break;
      case AGENT_RUNTIME_METHODS.EVENT_QUERY_END:
        pending.sink.end();
        break;
      case AGENT_RUNTIME_METHODS.EVENT_QUERY_ERROR:
        pending.sink.fail(toQueryError(payload.error));
        break;
      case AGENT_RUNTIME_METHODS.EVENT_QUERY_CALLBACK:
        CALLBACKS[String(payload.callback)]?.(pending.input, toPayload(payload.payload));
        break;
    }
  }
}

export function serializeQueryInput(input: AgentQuery): SerializedAgentQuery {
  const data = Object.fromEntries(
    Object.entries(input).filter(([name]) => !(name in CROSSES_AS) && name !== "customTools"),
  ) as unknown as SerializedAgentQuery;
  return {
    ...data,
    mediaDataDir: getAgentDataDir(),
    ...(input.freshOfficialApiKey && { hasFreshOfficialApiKey: true }),
    ...(input.customTools?.length && { customTools: input.customTools.map(describeTool) }),
  };
}

/** The tool as plain data, because its schema may hold functions of the library that has built it. */
function describeTool(tool: CustomToolDefinition): CustomToolDescriptor {
  return JSON.parse(JSON.stringify(tool));
}

function stopServing({ serving }: PendingQuery): void {
  for (const controller of serving.values()) controller.abort();
  serving.clear();
}

function toQueryError(payload: unknown): Error & AgentRuntimeError {
  return toError(serializeAgentRuntimeError(payload ?? "Agent utility query failed", "agent.query.failed"));
}
