// The core's handle on one agent process: it starts the process, shakes hands with it, carries requests both ways, and
// tells its listeners when the process dies. Another process needs another client.
import { fileURLToPath } from "node:url";
import {
  AGENT_RUNTIME_BOOTSTRAP_ID,
  AGENT_RUNTIME_METHODS,
  AGENT_RUNTIME_PORT_MESSAGE,
  AGENT_RUNTIME_PROTOCOL_VERSION,
  type AgentRuntimeEnvelope,
  type AgentRuntimeError,
  type AgentRuntimeHandshake,
  type AgentRuntimeMethod,
  type AgentRuntimeState,
} from "@velmora/shared/types/agent-runtime.ts";
import {
  createAgentRuntimeRequest,
  createAgentRuntimeResponse,
  isAgentRuntimeEnvelope,
  serializeAgentRuntimeError,
  toError,
} from "@velmora/shared/utils/agent-runtime.ts";
import type { Child, Port, Utility } from "../../../host/host.ts";
import { startUtilityProcessWithRetry } from "./start-utility-process.ts";
import { WaitingRequests } from "./waiting-requests.ts";

const STARTUP_TIMEOUT_MS = 15_000;
const REQUEST_TIMEOUT_MS = 120_000;
const SHUTDOWN_TIMEOUT_MS = 5_000;
const SERVICE_NAME = "Velmora Agent Runtime";
const ENTRY_PATH = fileURLToPath(new URL("../../../utility/agent-process.ts", import.meta.url));

export interface AgentRuntimeCallOptions {
  queryId?: string;
  timeoutMs?: number;
  signal?: AbortSignal;
}

export type AgentRuntimeRequestHandler = (request: AgentRuntimeEnvelope) => Promise<unknown>;

export class AgentProcessClient {
  readonly #utility: Utility;
  #sessionId = "";
  readonly #listeners = new Set<(event: AgentRuntimeEnvelope) => void>();
  readonly #requests = new WaitingRequests();
  #handler: AgentRuntimeRequestHandler | undefined;
  /**
   * The process and the core's end of its port. Undefined once they have been given up; late messages are ignored then.
   */
  #connection: { child: Child; port: Port } | undefined;
  #status: AgentRuntimeState["status"] = "starting";
  #started: Promise<void> | undefined;
  #stopped: Promise<void> | undefined;
  #bootId = AGENT_RUNTIME_BOOTSTRAP_ID;

  constructor(utility: Utility) {
    this.#utility = utility;
  }

  /** True if the process is running or being started. */
  get isUsable(): boolean {
    return this.#status === "starting" || this.isReady;
  }

  /** The process may be started before it is known which session will use it. */
  assignTo(sessionId: string): void {
    this.#sessionId = sessionId;
  }

  start(): Promise<void> {
    this.#started ??= this.#start();
    return this.#started;
  }

  get isReady(): boolean {
    return this.#status === "ready" && this.#connection !== undefined;
  }

  /** Answers the process's requests. */
  setRequestHandler(handler: AgentRuntimeRequestHandler): void {
    this.#handler = handler;
  }

  onEvent(listener: (event: AgentRuntimeEnvelope) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Starts the process first if it isn't running. */
  async call(method: AgentRuntimeMethod, payload?: unknown, options?: AgentRuntimeCallOptions): Promise<unknown> {
    await this.start();
    return this.sendRequest(method, payload, options);
  }

  async sendRequest(
    method: AgentRuntimeMethod,
    payload?: unknown,
    { queryId, timeoutMs = REQUEST_TIMEOUT_MS, signal }: AgentRuntimeCallOptions = {},
  ): Promise<unknown> {
    const port = this.#connection?.port;
    if (!port) throw new Error("Agent runtime port is not connected");
    const context = { sessionId: this.#sessionId, queryId };
    const request = createAgentRuntimeRequest(method, payload, context, this.#bootId);
    return this.#requests.add(request.requestId, () => port.post(request), {
      timeoutMs,
      signal,
      timeoutError: () => new Error(`Agent runtime request timed out: ${method}`),
      abortError: () => new Error(`Agent runtime request aborted: ${method}`),
    });
  }

  /** Ends the process for good, and releases everything. */
  stop(): Promise<void> {
    this.#stopped ??= this.#stop();
    return this.#stopped;
  }

  async #start(): Promise<void> {
    try {
      await this.#connect();
    } catch (error) {
      this.#disconnect(error);
      if (this.#status === "starting") this.#status = "crashed";
      throw error;
    }
  }

  async #connect(): Promise<void> {
    const shouldGoOn = () => this.#status === "starting";
    const env = { ...(process.env as Record<string, string>) };
    const start = () => this.#utility.fork(ENTRY_PATH, { name: SERVICE_NAME, env });
    const child = await startUtilityProcessWithRetry({ start, shouldGoOn });
    if (!shouldGoOn()) {
      child.kill();
      throw new Error("Agent runtime startup cancelled");
    }

    const [theirs, port] = this.#utility.createChannel();
    this.#connection = { child, port };
    child.on("exit", (code) => this.#handleExit(code));
    child.on("error", (error) => {
      if (this.#connection) this.#handleFailure(describeFatalError(error));
    });
    port.on("message", (message) => this.#handleMessage(message));
    port.start();
    child.post({ type: AGENT_RUNTIME_PORT_MESSAGE, protocolVersion: AGENT_RUNTIME_PROTOCOL_VERSION }, [theirs]);

    const handshake = (await this.sendRequest(
      AGENT_RUNTIME_METHODS.HANDSHAKE,
      { protocolVersion: AGENT_RUNTIME_PROTOCOL_VERSION },
      { timeoutMs: STARTUP_TIMEOUT_MS },
    )) as AgentRuntimeHandshake;
    if (!shouldGoOn()) throw new Error("Agent runtime stopped during handshake");
    this.#bootId = handshake.state.bootId;
    this.#status = "ready";
  }

  async #stop(): Promise<void> {
    this.#status = "stopping";
    if (this.#connection) {
      // Ignored: a process that doesn't answer is killed below.
      await this.sendRequest(AGENT_RUNTIME_METHODS.SHUTDOWN, undefined, { timeoutMs: SHUTDOWN_TIMEOUT_MS }).catch(
        () => {},
      );
    }
    this.#disconnect(new Error("Agent runtime stopped"));
    this.#status = "stopped";
    await this.#started?.catch(() => {});
  }

  #disconnect(reason: unknown): void {
    const connection = this.#connection;
    this.#connection = undefined;
    connection?.port.close();
    connection?.child.kill();
    this.#requests.rejectAll(reason);
  }

  #handleMessage(message: unknown): void {
    if (!this.#connection || !isAgentRuntimeEnvelope(message)) return;
    if (message.kind === "request") void this.#answer(message);
    else if (message.kind === "event") this.#notify(message);
    else {
      const request = this.#requests.get(message.requestId);
      if (message.ok) request?.resolve(message.payload);
      else request?.reject(toError(message.error ?? requestFailed(message.method)));
    }
  }

  async #answer(request: AgentRuntimeEnvelope): Promise<void> {
    const respond = (result: { payload?: unknown; error?: AgentRuntimeError }) =>
      this.#connection?.port.post(createAgentRuntimeResponse(request, result, this.#bootId));
    try {
      if (!this.#handler) throw new Error(`No main handler for runtime method: ${request.method}`);
      respond({ payload: await this.#handler(request) });
    } catch (error) {
      respond({ error: serializeAgentRuntimeError(error, "runtime.main_handler_failed") });
    }
  }

  #handleExit(code: number | null): void {
    const connection = this.#connection;
    if (!connection) return;
    // Cleared first, so that none of the listeners below sends anything to the process.
    this.#connection = undefined;
    this.#handleFailure({
      code: "runtime.process_exit",
      message: `Agent runtime exited (code=${code})`,
      retryable: true,
      details: { code, sessionId: this.#sessionId },
    });
    connection.port.close();
  }

  #handleFailure(error: AgentRuntimeError): void {
    this.#requests.rejectAll(toError(error));
    if (this.#status === "stopping" || this.#status === "stopped") return;
    this.#status = "crashed";
    this.#notify({
      protocolVersion: AGENT_RUNTIME_PROTOCOL_VERSION,
      bootId: this.#bootId,
      kind: "event",
      method: AGENT_RUNTIME_METHODS.EVENT_CRASHED,
      sessionId: this.#sessionId,
      payload: error,
    });
  }

  #notify(event: AgentRuntimeEnvelope): void {
    for (const listener of [...this.#listeners]) {
      try {
        listener(event);
      } catch (error) {
        console.error("[AgentRuntime] event listener failed:", error);
      }
    }
  }
}

function requestFailed(method: string): AgentRuntimeError {
  return { code: "runtime.request_failed", message: `Agent runtime request failed: ${method}` };
}

function describeFatalError(error: Error): AgentRuntimeError {
  return {
    code: "runtime.process_error",
    message: `Agent runtime fatal error: ${error.name}`,
    details: { location: error.stack?.split("\n")[1]?.trim(), report: error.message },
  };
}
