// The core's handle on one agent process: it starts the process, shakes hands with it, carries requests both ways, and
// tells its listeners when the process dies.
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

const DEFAULT_STARTUP_TIMEOUT_MS = 15_000;
const DEFAULT_REQUEST_TIMEOUT_MS = 120_000;
const SHUTDOWN_TIMEOUT_MS = 5_000;
const SERVICE_NAME = "Velmora Agent Runtime";
const ENTRY_PATH = fileURLToPath(new URL("../../../utility/agent-process.ts", import.meta.url));

const STOPPED_STATE: AgentRuntimeState = {
  status: "stopped",
  bootId: AGENT_RUNTIME_BOOTSTRAP_ID,
  pid: null,
  active: false,
  pendingRequests: 0,
};

export interface AgentRuntimeClientOptions {
  utility: Utility;
  sessionId: string;
  entryPath?: string;
  env?: Record<string, string>;
  startupTimeoutMs?: number;
  requestTimeoutMs?: number;
}

export interface AgentRuntimeCallOptions {
  queryId?: string;
  timeoutMs?: number;
  signal?: AbortSignal;
}

export type AgentRuntimeRequestHandler = (request: AgentRuntimeEnvelope) => Promise<unknown>;

/** One process and the core's end of its port. Late callbacks compare it with the connection that is current then. */
interface Connection {
  child: Child;
  port: Port;
}

export class AgentRuntimeClient {
  readonly #options: AgentRuntimeClientOptions;
  readonly #listeners = new Set<(event: AgentRuntimeEnvelope) => void>();
  readonly #requests = new WaitingRequests();
  #handler: AgentRuntimeRequestHandler | undefined;
  #connection: Connection | undefined;
  /** Raised by every start and stop, so that what belongs to an earlier one does nothing any more. */
  #generation = 0;
  #starting: Promise<AgentRuntimeState> | undefined;
  #stopping: Promise<void> | undefined;
  #bootId = AGENT_RUNTIME_BOOTSTRAP_ID;
  #state: AgentRuntimeState = STOPPED_STATE;

  constructor(options: AgentRuntimeClientOptions) {
    this.#options = options;
  }

  get currentState(): AgentRuntimeState {
    return { ...this.#state, pendingRequests: this.#requests.size };
  }

  get isReady(): boolean {
    return this.#state.status === "ready" && this.#connection !== undefined;
  }

  /** Answers the process's requests. */
  setRequestHandler(handler: AgentRuntimeRequestHandler): void {
    this.#handler = handler;
  }

  onEvent(listener: (event: AgentRuntimeEnvelope) => void): () => void {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Concurrent callers share one start. */
  async start(): Promise<AgentRuntimeState> {
    if (this.isReady) return this.currentState;
    if (this.#stopping || this.#state.status === "stopping") throw new Error("Agent runtime is shutting down");
    this.#starting ??= this.#startOnce().finally(() => {
      this.#starting = undefined;
    });
    return this.#starting;
  }

  /** Starts the process first when it isn't running. */
  async call(method: AgentRuntimeMethod, payload?: unknown, options?: AgentRuntimeCallOptions): Promise<unknown> {
    await this.start();
    return this.sendRequest(method, payload, options);
  }

  async sendRequest(
    method: AgentRuntimeMethod,
    payload?: unknown,
    { queryId, timeoutMs, signal }: AgentRuntimeCallOptions = {},
  ): Promise<unknown> {
    const port = this.#connection?.port;
    if (!port) throw new Error("Agent runtime port is not connected");
    const bootId = method === AGENT_RUNTIME_METHODS.HANDSHAKE ? AGENT_RUNTIME_BOOTSTRAP_ID : this.#bootId;
    const context = { sessionId: this.#options.sessionId, queryId };
    const request = createAgentRuntimeRequest(method, payload, context, bootId);
    return this.#requests.add(request.requestId, () => port.post(request), {
      timeoutMs: timeoutMs ?? this.#options.requestTimeoutMs ?? DEFAULT_REQUEST_TIMEOUT_MS,
      signal,
      timeoutError: () => new Error(`Agent runtime request timed out: ${method}`),
      abortError: () => new Error(`Agent runtime request aborted: ${method}`),
    });
  }

  /** Shuts the process down and releases everything. Concurrent callers share one stop. */
  stop(): Promise<void> {
    if (!this.#stopping && !this.#connection && !this.#starting) return Promise.resolve();
    this.#stopping ??= this.#stopOnce().finally(() => {
      this.#stopping = undefined;
    });
    return this.#stopping;
  }

  async #startOnce(): Promise<AgentRuntimeState> {
    try {
      return await this.#connect();
    } catch (error) {
      const wasStopped = this.#stopping !== undefined || this.#state.status === "stopped";
      this.#disconnect(error);
      if (!wasStopped) {
        const lastError = serializeAgentRuntimeError(error, "runtime.start_failed");
        this.#state = { ...STOPPED_STATE, status: "crashed", lastError };
      }
      throw error;
    }
  }

  async #connect(): Promise<AgentRuntimeState> {
    const generation = ++this.#generation;
    this.#state = { ...this.#state, status: "starting", lastError: undefined };
    const shouldGoOn = () => generation === this.#generation && !this.#stopping && this.#state.status === "starting";

    const { utility, sessionId, entryPath = ENTRY_PATH, env } = this.#options;
    const environment = { ...definedValues(process.env), ...env, VELMORA_AGENT_SESSION_ID: sessionId };
    const start = () => utility.fork(entryPath, { name: SERVICE_NAME, env: environment });
    const child = await startUtilityProcessWithRetry({ start, shouldGoOn });
    if (!shouldGoOn()) {
      child.kill();
      throw new Error("Agent runtime startup cancelled");
    }

    const [theirs, port] = utility.createChannel();
    const connection = { child, port };
    this.#connection = connection;
    const isCurrent = () => generation === this.#generation && this.#connection === connection;
    child.on("exit", (code) => {
      if (isCurrent()) this.#handleExit(code);
    });
    child.on("error", (error) => {
      if (isCurrent()) this.#handleFailure(describeFatalError(error));
    });
    port.on("message", (message) => {
      if (isCurrent()) this.#handleMessage(message, connection);
    });
    port.start();
    child.post({ type: AGENT_RUNTIME_PORT_MESSAGE, protocolVersion: AGENT_RUNTIME_PROTOCOL_VERSION }, [theirs]);

    const handshake = (await this.sendRequest(
      AGENT_RUNTIME_METHODS.HANDSHAKE,
      { protocolVersion: AGENT_RUNTIME_PROTOCOL_VERSION },
      { timeoutMs: this.#options.startupTimeoutMs ?? DEFAULT_STARTUP_TIMEOUT_MS },
    )) as AgentRuntimeHandshake;
    if (!isCurrent()) throw new Error("Agent runtime stopped during handshake");
    this.#bootId = handshake.state.bootId;
    this.#state = { ...handshake.state, status: "ready" };
    return this.currentState;
  }

  async #stopOnce(): Promise<void> {
    const starting = this.#starting;
    const generation = this.#generation;
    this.#state = { ...this.#state, status: "stopping" };
    if (this.#connection) {
      // A process that doesn't answer is ended below.
      await this.sendRequest(AGENT_RUNTIME_METHODS.SHUTDOWN, undefined, { timeoutMs: SHUTDOWN_TIMEOUT_MS }).catch(
        () => {},
      );
    }
    if (generation === this.#generation) this.#generation++;
    this.#disconnect(new Error("Agent runtime stopped"));
    this.#state = STOPPED_STATE;
    await starting?.catch(() => {});
  }

  #disconnect(reason: unknown): void {
    const connection = this.#connection;
    this.#connection = undefined;
    connection?.port.close();
    connection?.child.kill();
    this.#requests.rejectAll(reason);
  }

  #handleMessage(message: unknown, connection: Connection): void {
    if (!isAgentRuntimeEnvelope(message)) return;
    const isOfThisBoot = message.bootId === this.#bootId;
    if (message.kind === "request") {
      if (isOfThisBoot) void this.#answer(message, connection);
    } else if (message.kind === "event") {
      if (!isOfThisBoot && message.bootId !== AGENT_RUNTIME_BOOTSTRAP_ID) return;
      if (message.method === AGENT_RUNTIME_METHODS.EVENT_STATE && message.payload) {
        this.#state = { ...(message.payload as AgentRuntimeState) };
      }
      this.#notify(message);
    } else if (isOfThisBoot || message.method === AGENT_RUNTIME_METHODS.HANDSHAKE) {
      const request = this.#requests.get(message.requestId);
      if (message.ok) request?.resolve(message.payload);
      else request?.reject(toError(message.error ?? requestFailed(message.method)));
    }
  }

  async #answer(request: AgentRuntimeEnvelope, connection: Connection): Promise<void> {
    const generation = this.#generation;
    const bootId = this.#bootId;
    const respond = (result: { payload?: unknown; error?: AgentRuntimeError }) => {
      const isCurrent = generation === this.#generation && connection === this.#connection && bootId === this.#bootId;
      if (isCurrent) connection.port.post(createAgentRuntimeResponse(request, result, bootId));
    };
    try {
      if (!this.#handler) throw new Error(`No main handler for runtime method: ${request.method}`);
      respond({ payload: await this.#handler(request) });
    } catch (error) {
      respond({ error: serializeAgentRuntimeError(error, "runtime.main_handler_failed") });
    }
  }

  #handleExit(code: number | null): void {
    const { sessionId } = this.#options;
    const connection = this.#connection;
    // First, so that nobody who hears of it tries to talk to the process.
    this.#connection = undefined;
    this.#handleFailure({
      code: "runtime.process_exit",
      message: `Agent runtime exited (code=${code})`,
      retryable: true,
      details: { code, sessionId },
    });
    connection?.port.close();
  }

  #handleFailure(error: AgentRuntimeError): void {
    if (this.#state.status === "stopping" || this.#state.status === "stopped") return;
    this.#state = { ...this.#state, status: "crashed", active: false, lastError: error };
    this.#requests.rejectAll(toError(error));
    this.#notify({
      protocolVersion: AGENT_RUNTIME_PROTOCOL_VERSION,
      bootId: this.#bootId,
      kind: "event",
      method: AGENT_RUNTIME_METHODS.EVENT_CRASHED,
      sessionId: this.#options.sessionId,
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

function definedValues(environment: NodeJS.ProcessEnv): Record<string, string> {
  return Object.fromEntries(Object.entries(environment).filter(([, value]) => value !== undefined)) as Record<
    string,
    string
  >;
}
