// The agent process's own side: it runs one query at a time and talks to the core. Functions that only the core has are
// called with requests to it.
import { randomUUID } from "node:crypto";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import {
  AGENT_RUNTIME_METHODS,
  AGENT_RUNTIME_PROTOCOL_VERSION,
  type AgentRuntimeEnvelope,
  type AgentRuntimeError,
  type AgentRuntimeHandshake,
  type AgentRuntimeMethod,
  type AgentRuntimeState,
  type CustomToolDescriptor,
  type PermissionDecision,
  type QueuedMessageOptions,
  type QueuedUserMessage,
  type SaidMessage,
  type SerializedAgentQuery,
  type ToolResult,
} from "@velmora/shared/types/agent-runtime.ts";
import {
  createAgentRuntimeRequest,
  createAgentRuntimeResponse,
  isAgentRuntimeEnvelope,
  serializeAgentRuntimeError,
  toError,
  toPayload,
} from "@velmora/shared/utils/agent-runtime.ts";
import type { Port } from "../host/host.ts";
import type { AgentAdapter, AgentQuery, AgentQueryFunctions } from "../main/lib/run/agent-adapter.ts";
import { WaitingRequests } from "../main/lib/run/waiting-requests.ts";
import { getParentRequestTimeoutMs } from "./request-timeout.ts";

const RUNTIME_VERSION = "per-session-utility/1";
const ABORT_WAIT_MS = 5_000;

interface ActiveQuery {
  queryId: string;
  sessionId: string;
  sequence: number;
  /** Resolves when the run has ended and all its messages were sent. */
  completion: PromiseWithResolvers<void>;
}

type Payload = Record<string, unknown>;

export class AgentProcessServer {
  readonly #adapter: AgentAdapter;
  readonly #exit: (code: number) => void;
  readonly #bootId = randomUUID();
  readonly #requests = new WaitingRequests();
  #status: AgentRuntimeState["status"] = "starting";
  #port: Port | undefined;
  #active: ActiveQuery | undefined;

  constructor(adapter: AgentAdapter, exit: (code: number) => void) {
    this.#adapter = adapter;
    this.#exit = exit;
  }

  /** True before the first query and after the last one. */
  get isWaiting(): boolean {
    return this.#active === undefined;
  }

  /** A new port replaces the old one. */
  attachPort(port: Port): void {
    const earlier = this.#port;
    this.#port = port;
    earlier?.close();
    this.#status = "ready";
    port.on("message", (message) => this.#handleMessage(message));
    port.on("close", () => {
      if (port === this.#port) void this.leave();
    });
    port.start();
    this.#sendState();
  }

  /** Called when the core has ended. The run is paused, since nobody can follow it, and the process ends. */
  async leave(): Promise<void> {
    if (this.#status === "stopping" || this.#status === "stopped") return;
    this.#status = "stopping";
    this.#port = undefined;
    this.#requests.rejectAll(new Error("Agent runtime is shutting down"));
    await this.#adapter.suspendAll().catch((error) => console.error("[AgentRuntime] pause failed:", error));
    this.#exit(0);
  }

  #handleMessage(message: unknown): void {
    if (!isAgentRuntimeEnvelope(message)) return;
    if (message.kind === "response") {
      const request = this.#requests.get(message.requestId);
      if (message.ok) request?.resolve(message.payload);
      else request?.reject(toError(message.error ?? parentRequestFailed(message.method)));
    } else if (message.kind === "request") {
      void this.#answer(message);
    }
  }

  async #answer(request: AgentRuntimeEnvelope): Promise<void> {
    try {
      if (request.method !== AGENT_RUNTIME_METHODS.HANDSHAKE && request.bootId !== this.#bootId) {
        throw failure("runtime.stale_boot", "Request belongs to a different utility boot");
      }
      const payload = await this.#handleRequest(request.method, toPayload(request.payload));
      this.#port?.post(createAgentRuntimeResponse(request, { payload }, this.#bootId));
    } catch (error) {
      const record = serializeAgentRuntimeError(error);
      this.#port?.post(createAgentRuntimeResponse(request, { error: record }, this.#bootId));
    }
    if (request.method === AGENT_RUNTIME_METHODS.SHUTDOWN) setImmediate(() => this.#end());
  }

  #handleRequest(method: string, payload: Payload): unknown {
    switch (method) {
      case AGENT_RUNTIME_METHODS.HANDSHAKE:
        return this.#handshake(payload);
      case AGENT_RUNTIME_METHODS.SHUTDOWN:
        return this.#shutDown();
      case AGENT_RUNTIME_METHODS.QUERY_START:
        return this.#startQuery(payload);
      case AGENT_RUNTIME_METHODS.QUERY_ABORT:
        return this.#abortQuery(payload);
      case AGENT_RUNTIME_METHODS.QUERY_PAUSE:
        return this.#pauseQuery(payload);
      case AGENT_RUNTIME_METHODS.QUERY_SEND_QUEUED_MESSAGE:
        return this.#sendQueuedMessage(payload);
      case AGENT_RUNTIME_METHODS.QUERY_SET_PERMISSION_MODE:
        return this.#setPermissionMode(payload);
      default:
        throw failure("runtime.method_not_found", `Unsupported runtime method: ${method}`);
    }
  }

  #handshake({ protocolVersion }: Payload): AgentRuntimeHandshake {
    if (protocolVersion !== AGENT_RUNTIME_PROTOCOL_VERSION) {
      throw failure("runtime.protocol_version_unsupported", "Unsupported runtime protocol version");
    }
    const capabilities = Object.values(AGENT_RUNTIME_METHODS);
    return { runtimeVersion: RUNTIME_VERSION, pid: process.pid, capabilities, state: this.#state() };
  }

  async #shutDown(): Promise<{ accepted: true }> {
    this.#status = "stopping";
    await this.#adapter.suspendAll();
    this.#adapter.dispose();
    this.#requests.rejectAll(new Error("Agent runtime is shutting down"));
    this.#sendState();
    return { accepted: true };
  }

  #end(): void {
    this.#status = "stopped";
    this.#port?.close();
    this.#exit(0);
  }

  #startQuery(payload: Payload): { accepted: true; queryId: string } {
    const queryId = toText(payload.queryId);
    const input = payload.input as SerializedAgentQuery | null | undefined;
    if (!queryId || typeof input !== "object" || input === null) {
      throw failure("agent.query.invalid_input", "queryId and input are required");
    }
    if (this.#active) throw failure("agent.query.already_active", "Agent runtime already has an active query");
    const sessionId = toText(input.sessionId);
    if (!sessionId) throw failure("agent.query.invalid_session", "sessionId is required");

    const query: ActiveQuery = { queryId, sessionId, sequence: 0, completion: Promise.withResolvers() };
    this.#active = query;
    // For the commands that the agent runs. Set here, since the process may have been started before the message was
    // sent.
    process.env.VELMORA_AGENT_SESSION_ID = sessionId;
    this.#sendState();
    // Delayed, so that the answer is sent first.
    setImmediate(() => void this.#pump(query, this.#adapter.query(this.#buildInput(query, input))));
    return { accepted: true, queryId };
  }

  async #abortQuery(payload: Payload): Promise<unknown> {
    const query = this.#active;
    if (!query || payload.queryId !== query.queryId || payload.sessionId !== query.sessionId) {
      return { accepted: false, reason: "stale_or_inactive_query" };
    }
    this.#adapter.abort(query.sessionId).catch((error) => console.error("[AgentRuntime] abort failed:", error));
    const waited = Promise.withResolvers<boolean>();
    const timer = setTimeout(() => waited.resolve(false), ABORT_WAIT_MS);
    void query.completion.promise.then(() => waited.resolve(true));
    const completed = await waited.promise;
    clearTimeout(timer);
    return { accepted: true, queryId: query.queryId, completed };
  }

  async #pauseQuery(payload: Payload): Promise<unknown> {
    const query = this.#active;
    if (!query || payload.queryId !== query.queryId || payload.sessionId !== query.sessionId) {
      return { accepted: false };
    }
    await this.#adapter.pause(query.sessionId);
    await query.completion.promise;
    return { accepted: true, completed: true };
  }

  async #sendQueuedMessage({ sessionId, message, options }: Payload): Promise<{ accepted: true }> {
    const query = this.#requireSession(sessionId);
    await this.#adapter.sendQueuedMessage(
      query.sessionId,
      message as QueuedUserMessage,
      options as QueuedMessageOptions | undefined,
    );
    return { accepted: true };
  }

  async #setPermissionMode({ sessionId, mode }: Payload): Promise<{ accepted: true }> {
    const query = this.#requireSession(typeof mode === "string" ? sessionId : undefined);
    await this.#adapter.setPermissionMode(query.sessionId, mode as string);
    return { accepted: true };
  }

  #requireSession(sessionId: unknown): ActiveQuery {
    if (!this.#active || sessionId !== this.#active.sessionId) {
      throw failure("agent.query.not_active", "Agent session is not active");
    }
    return this.#active;
  }

  async #pump(query: ActiveQuery, messages: AsyncIterable<SDKMessage>): Promise<void> {
    try {
      for await (const message of messages) {
        if (query !== this.#active) break;
        this.#sendQueryEvent(AGENT_RUNTIME_METHODS.EVENT_QUERY, { message });
      }
      this.#sendQueryEvent(AGENT_RUNTIME_METHODS.EVENT_QUERY_END, {});
    } catch (error) {
      const record = serializeAgentRuntimeError(error, "agent.query.failed");
      // Keeps this one name, by which callers recognise an aborted run.
      const name = error instanceof Error && error.name === "AbortError" ? { name: error.name } : {};
      this.#sendQueryEvent(AGENT_RUNTIME_METHODS.EVENT_QUERY_ERROR, { error: { ...record, ...name } });
    } finally {
      this.#active = undefined;
      this.#sendState();
      query.completion.resolve();
    }
  }

  #buildInput(query: ActiveQuery, { customTools, ...data }: SerializedAgentQuery): AgentQuery {
    const ids = { queryId: query.queryId, sessionId: query.sessionId };
    const report = (callback: string, payload: Payload) => {
      if (query === this.#active) {
        this.#sendQueryEvent(AGENT_RUNTIME_METHODS.EVENT_QUERY_CALLBACK, { callback, payload });
      }
    };
    const functions: Required<AgentQueryFunctions> = {
      canUseTool: async (toolName, input, { signal, ...options }) => {
        const payload = { ...ids, toolName, input, options };
        const decision = await this.#askCore(AGENT_RUNTIME_METHODS.CAPABILITY_CAN_USE_TOOL, payload, { signal });
        return decision as PermissionDecision;
      },
      freshOfficialApiKey: async () =>
        String(await this.#askCore(AGENT_RUNTIME_METHODS.CAPABILITY_OFFICIAL_CREDENTIAL, ids)),
      saidMessages: async (limit) =>
        (await this.#askCore(AGENT_RUNTIME_METHODS.CAPABILITY_SAID_MESSAGES, { ...ids, limit })) as SaidMessage[],
      onCodexOAuthCredentialsRefreshed: async (credentials) => {
        await this.#askCore(AGENT_RUNTIME_METHODS.CAPABILITY_CODEX_OAUTH_REFRESHED, { ...ids, credentials });
      },
      onXaiOAuthCredentialsRefreshed: async (credentials) => {
        await this.#askCore(AGENT_RUNTIME_METHODS.CAPABILITY_XAI_OAUTH_REFRESHED, { ...ids, credentials });
      },
      onSessionId: (sdkSessionId, sessionFile) => report("session_id", { sdkSessionId, sessionFile }),
      onDurablePending: (pending) => report("durable_pending", { pending }),
      onPiEntryBindings: (bindings) => report("pi_entry_bindings", { bindings }),
      onModelResolved: (model) => report("model_resolved", { model }),
      onContextWindow: (contextWindow) => report("context_window", { contextWindow }),
      onRetry: (update) => report("retry", { update }),
    };
    const input: AgentQuery = { ...data, ...functions };
    if (!data.hasFreshOfficialApiKey) delete input.freshOfficialApiKey;
    if (Array.isArray(customTools)) input.customTools = customTools.map((tool) => this.#proxyTool(ids, tool));
    return input;
  }

  #proxyTool(ids: { queryId: string; sessionId: string }, tool: CustomToolDescriptor) {
    return {
      ...tool,
      execute: async (toolCallId: string, input: Record<string, unknown>, signal?: AbortSignal) => {
        const payload = { ...ids, toolName: tool.name, toolCallId, input };
        const { exposure } = tool;
        const method = AGENT_RUNTIME_METHODS.CAPABILITY_CUSTOM_TOOL;
        return (await this.#askCore(method, payload, { signal, exposure })) as ToolResult;
      },
    };
  }

  /** If the request is given up here, it is also cancelled in the core. */
  async #askCore(
    method: AgentRuntimeMethod,
    payload: Payload,
    { signal, exposure }: { signal?: AbortSignal; exposure?: CustomToolDescriptor["exposure"] } = {},
  ): Promise<unknown> {
    const port = this.#port;
    if (!port) throw new Error("Agent runtime port is not connected");
    const request = createAgentRuntimeRequest(method, payload, this.#active, this.#bootId);
    return this.#requests.add(request.requestId, () => port.post(request), {
      timeoutMs: getParentRequestTimeoutMs(method, payload, exposure),
      signal,
      timeoutError: () => new Error(`Main runtime request timed out: ${method}`),
      abortError: () => new Error(`Main runtime request aborted: ${method}`),
      onGivenUp: (requestId) => {
        const cancel = AGENT_RUNTIME_METHODS.CAPABILITY_CANCEL;
        port.post(createAgentRuntimeRequest(cancel, { requestId }, this.#active, this.#bootId));
      },
    });
  }

  #sendQueryEvent(method: AgentRuntimeMethod, payload: Payload): void {
    if (this.#active) this.#sendEvent(method, payload, ++this.#active.sequence);
  }

  #sendState(): void {
    this.#sendEvent(AGENT_RUNTIME_METHODS.EVENT_STATE, this.#state());
  }

  #sendEvent(method: AgentRuntimeMethod, payload: unknown, sequence?: number): void {
    const envelope: AgentRuntimeEnvelope = {
      protocolVersion: AGENT_RUNTIME_PROTOCOL_VERSION,
      bootId: this.#bootId,
      kind: "event",
      method,
      payload,
      ...(this.#active && { sessionId: this.#active.sessionId, queryId: this.#active.queryId }),
      ...(sequence !== undefined && { sequence }),
    };
    this.#port?.post(envelope);
  }

  #state(): AgentRuntimeState {
    return {
      status: this.#status,
      bootId: this.#bootId,
      pid: process.pid,
      active: this.#active !== undefined,
      pendingRequests: this.#requests.size,
    };
  }
}

function failure(code: string, message: string): Error {
  return toError({ code, message });
}

function parentRequestFailed(method: string): AgentRuntimeError {
  return { code: "runtime.parent_request_failed", message: `Main request failed: ${method}` };
}

function toText(value: unknown): string {
  return typeof value === "string" ? value : "";
}
