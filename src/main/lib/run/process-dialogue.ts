// One side of what the core and an agent process say to each other: it sends requests, and has those of the other side
// answered. What can be said stands in `packages/shared/src/channels/agent-process.ts`.
import { randomUUID } from "node:crypto";
import {
  AGENT_RUNTIME_PROTOCOL_VERSION,
  type AgentProcessEvent,
  type AgentProcessMessage,
  CANCEL_REQUEST,
  type FailureRecord,
  type MessageBody,
  type MessageOrigin,
} from "@velmora/shared/channels/agent-process.ts";
import type { Port } from "../../../host/host.ts";

export const REQUEST_TIMEOUT_MS = 120_000;

type Request = Extract<AgentProcessMessage, { kind: "request" }>;
type Requests<Table> = { [Name in keyof Table]: (payload: never) => unknown };

/** How a side answers each request. The signal fires when the other side has given the request up. */
export type Answers<Table extends Requests<Table>> = {
  readonly [Name in keyof Table]: (
    payload: Parameters<Table[Name]>[0],
    signal: AbortSignal,
  ) => ReturnType<Table[Name]> | Promise<ReturnType<Table[Name]>>;
};

export class RequestTimedOut extends Error {}

export interface AskOptions {
  /** Infinity means that there is no time limit. */
  timeoutMs?: number;
  signal?: AbortSignal;
}

export interface DialogueSide {
  /** How errors call the side that is asked. */
  otherSide: string;
  /** The code of failures that have none of their own. */
  failureCode: string;
  origin(): MessageOrigin;
  answer(request: Request, signal: AbortSignal): unknown;
  hear?(event: AgentProcessEvent): void;
}

export class ProcessDialogue<Asked extends Requests<Asked>> {
  #port: Port | undefined;
  readonly #side: DialogueSide;
  readonly #asked = new Map<string, PromiseWithResolvers<unknown>>();
  readonly #answering = new Map<string, AbortController>();

  constructor(port: Port, side: DialogueSide) {
    this.#port = port;
    this.#side = side;
    port.on("message", (message) => this.#receive(message as AgentProcessMessage | null));
    port.start();
  }

  /** How many requests wait for their answer. */
  get waiting(): number {
    return this.#asked.size;
  }

  /** If the request is given up here, the other side is told. */
  async ask<Name extends keyof Asked & string>(
    method: Name,
    payload: Parameters<Asked[Name]>[0],
    { timeoutMs = REQUEST_TIMEOUT_MS, signal }: AskOptions = {},
  ): Promise<ReturnType<Asked[Name]>> {
    if (!this.#port) throw new Error("Agent runtime port is not connected");
    const requestId = randomUUID();
    const answer = Promise.withResolvers<unknown>();
    const giveUp = (reason: "aborted" | "timed out") => {
      const Failure = reason === "timed out" ? RequestTimedOut : Error;
      answer.reject(new Failure(`${this.#side.otherSide} request ${reason}: ${method}`));
      this.send({ kind: "request", requestId: randomUUID(), method: CANCEL_REQUEST, payload: { requestId } });
    };
    const onAbort = () => giveUp("aborted");
    const timer = Number.isFinite(timeoutMs) ? setTimeout(giveUp, timeoutMs, "timed out") : undefined;
    signal?.addEventListener("abort", onAbort, { once: true });
    this.#asked.set(requestId, answer);
    try {
      if (signal?.aborted) onAbort();
      else this.send({ kind: "request", requestId, method, payload });
      return (await answer.promise) as ReturnType<Asked[Name]>;
    } finally {
      this.#asked.delete(requestId);
      clearTimeout(timer);
      signal?.removeEventListener("abort", onAbort);
    }
  }

  send(body: MessageBody): void {
    this.#port?.post({ protocolVersion: AGENT_RUNTIME_PROTOCOL_VERSION, ...this.#side.origin(), ...body });
  }

  /** Fails the requests of this side that wait for their answer. */
  failRequests(reason: unknown): void {
    for (const { reject } of this.#asked.values()) reject(reason);
  }

  /** Fires the signals of all requests that this side is still answering. */
  stopAnswering(): void {
    for (const controller of this.#answering.values()) controller.abort();
  }

  /** Later messages are ignored. */
  close(reason: unknown): void {
    this.#port?.close();
    this.#port = undefined;
    this.failRequests(reason);
    this.stopAnswering();
  }

  #receive(message: AgentProcessMessage | null): void {
    if (!this.#port || message?.protocolVersion !== AGENT_RUNTIME_PROTOCOL_VERSION) return;
    if (message.kind === "request") void this.#answer(message);
    else if (message.kind === "event") this.#side.hear?.(message);
    else if (message.ok) this.#asked.get(message.requestId)?.resolve(message.payload);
    else this.#asked.get(message.requestId)?.reject(toError(message.error));
  }

  async #answer(request: Request): Promise<void> {
    const { requestId, method } = request;
    if (method === CANCEL_REQUEST) {
      this.#answering.get((request.payload as { requestId: string }).requestId)?.abort();
      return;
    }
    const controller = new AbortController();
    this.#answering.set(requestId, controller);
    try {
      const payload = await this.#side.answer(request, controller.signal);
      this.send({ kind: "response", requestId, method, ok: true, payload });
    } catch (error) {
      const record = toFailureRecord(error, this.#side.failureCode);
      this.send({ kind: "response", requestId, method, ok: false, error: record });
    } finally {
      this.#answering.delete(requestId);
    }
  }
}

export function answerWith<Table extends Requests<Table>>(
  answers: Answers<Table>,
  { method, payload }: Request,
  signal: AbortSignal,
): unknown {
  if (!Object.hasOwn(answers, method)) {
    throw toError({ code: "runtime.method_not_found", message: `Unsupported runtime method: ${method}` });
  }
  return answers[method as keyof Table](payload as never, signal);
}

/** An error that carries the record's members, so that callers further up can test its code. */
export function toError(record: FailureRecord): Error & FailureRecord {
  return Object.assign(new Error(record.message), record);
}

/** Needed because an error loses its own members on its way to another process. A code given further down is kept. */
export function toFailureRecord(error: unknown, fallbackCode: string): FailureRecord {
  const { code, message } = (error ?? {}) as Partial<FailureRecord>;
  if (typeof code === "string" && typeof message === "string") return { ...(error as FailureRecord), code, message };
  if (error instanceof Error) {
    return { code: fallbackCode, message: message || error.name, details: { stack: error.stack } };
  }
  return { code: fallbackCode, message: typeof error === "string" ? error : "Unknown runtime error", details: error };
}
