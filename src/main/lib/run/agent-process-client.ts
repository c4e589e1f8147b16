// The core's handle on one agent process: it starts the process, shakes hands with it, carries requests both ways, and
// tells its listeners when the process dies. Another process needs another client.

import { fileURLToPath } from "node:url";
import { getVelmoraVersion } from "@velmora/core/providers/user-agent.ts";
import {
  AGENT_RUNTIME_PORT_MESSAGE,
  AGENT_RUNTIME_PROTOCOL_VERSION,
  type AgentProcessEvent,
  type AgentProcessRequests,
  type CoreRequests,
} from "@velmora/shared/channels/agent-process.ts";
import type { Child, Utility } from "../../../host/host.ts";
import { type Answers, answerWith, ProcessDialogue, toError } from "./process-dialogue.ts";
import { startUtilityProcessWithRetry } from "./start-utility-process.ts";

/** A busy computer, or one that has just been started, needs far longer than usual. */
const STARTUP_TIMEOUT_MS = 90_000;
const SHUTDOWN_TIMEOUT_MS = 5_000;
const SERVICE_NAME = "Velmora Agent Runtime";
const ENTRY_PATH = fileURLToPath(new URL("../../../utility/agent-process.ts", import.meta.url));

/** The query that a process carries out, as far as the process has to do with it. */
export interface ProcessQuery {
  queryId: string;
  sessionId: string;
  answers: Answers<CoreRequests>;
  /** True once the process gets no more answers. */
  isOver(): boolean;
  hear(event: AgentProcessEvent): void;
  onCrash(error: Error): void;
}

export class AgentProcessClient {
  readonly #utility: Utility;
  #query: ProcessQuery | undefined;
  /** Undefined once the process has been given up; late messages are ignored then. */
  #connection: { child: Child; dialogue: ProcessDialogue<AgentProcessRequests> } | undefined;
  #status: "starting" | "ready" | "stopping" | "stopped" | "crashed" = "starting";
  #started: Promise<void> | undefined;
  #stopped: Promise<void> | undefined;
  /** The process tells its own id in the handshake. */
  #bootId = "bootstrap";

  constructor(utility: Utility) {
    this.#utility = utility;
  }

  /** True if the process is running or being started. */
  get isUsable(): boolean {
    return this.#status === "starting" || this.isReady;
  }

  get isReady(): boolean {
    return this.#status === "ready" && this.#connection !== undefined;
  }

  /** The process may be started before it is known which query will use it. */
  assignTo(query: ProcessQuery): void {
    this.#query = query;
  }

  start(): Promise<void> {
    this.#started ??= this.#start();
    return this.#started;
  }

  async ask<Name extends keyof AgentProcessRequests>(
    method: Name,
    payload: Parameters<AgentProcessRequests[Name]>[0],
    timeoutMs?: number,
  ): Promise<ReturnType<AgentProcessRequests[Name]>> {
    if (!this.#connection) throw new Error("Agent runtime port is not connected");
    return this.#connection.dialogue.ask(method, payload, { timeoutMs });
  }

  /** Gives up all that the process has asked for until now. */
  stopAnswering(): void {
    this.#connection?.dialogue.stopAnswering();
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
    const dialogue = new ProcessDialogue<AgentProcessRequests>(port, {
      otherSide: "Agent runtime",
      failureCode: "runtime.main_handler_failed",
      origin: () => ({ bootId: this.#bootId, sessionId: this.#query?.sessionId, queryId: this.#query?.queryId }),
      answer: (request, signal) => {
        const query = this.#query;
        if (!query || query.isOver()) throw new Error(`No active Agent query: ${query?.queryId ?? "unknown"}`);
        return answerWith(query.answers, request, signal);
      },
      hear: (event) => this.#tellQuery((query) => query.hear(event)),
    });
    this.#connection = { child, dialogue };
    child.on("exit", (code) => this.#handleExit(code));
    child.on("error", (error) => {
      if (this.#connection) this.#handleFailure(describeFatalError(error));
    });
    child.post({ type: AGENT_RUNTIME_PORT_MESSAGE, protocolVersion: AGENT_RUNTIME_PROTOCOL_VERSION }, [theirs]);

    const hello = { protocolVersion: AGENT_RUNTIME_PROTOCOL_VERSION, velmoraVersion: getVelmoraVersion() };
    const handshake = await this.ask("runtime.handshake", hello, STARTUP_TIMEOUT_MS);
    if (!shouldGoOn()) throw new Error("Agent runtime stopped during handshake");
    this.#bootId = handshake.state.bootId;
    this.#status = "ready";
  }

  async #stop(): Promise<void> {
    this.#status = "stopping";
    if (this.#connection) {
      // Ignored: a process that doesn't answer is killed below.
      await this.ask("runtime.shutdown", undefined, SHUTDOWN_TIMEOUT_MS).catch(() => {});
    }
    this.#disconnect(new Error("Agent runtime stopped"));
    this.#status = "stopped";
    await this.#started?.catch(() => {});
  }

  #disconnect(reason: unknown): void {
    const connection = this.#connection;
    this.#connection = undefined;
    connection?.dialogue.close(reason);
    connection?.child.kill();
  }

  #handleExit(code: number | null): void {
    const connection = this.#connection;
    if (!connection) return;
    // Cleared first, so that nothing is sent to the process any more.
    this.#connection = undefined;
    const error = toError({
      code: "runtime.process_exit",
      message: `Agent runtime exited (code=${code})`,
      retryable: true,
      details: { code, sessionId: this.#query?.sessionId },
    });
    connection.dialogue.close(error);
    this.#handleFailure(error);
  }

  #handleFailure(error: Error): void {
    this.#connection?.dialogue.failRequests(error);
    if (this.#status === "stopping" || this.#status === "stopped") return;
    this.#status = "crashed";
    this.#tellQuery((query) => query.onCrash(error));
  }

  #tellQuery(tell: (query: ProcessQuery) => void): void {
    try {
      if (this.#query) tell(this.#query);
    } catch (error) {
      console.error("[AgentRuntime] event listener failed:", error);
    }
  }
}

function describeFatalError(error: Error): Error {
  return toError({
    code: "runtime.process_error",
    message: `Agent runtime fatal error: ${error.name}`,
    details: { location: error.stack?.split("\n")[1]?.trim(), report: error.message },
  });
}
