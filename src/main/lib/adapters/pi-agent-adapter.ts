// Runs queries in this process: inside an agent process one at a time, in the core (when runs stay there) one per
// session.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { QueuedUserMessage } from "@velmora/shared/types/agent-runtime.ts";
import type { AgentAdapter, AgentQuery, QueuedMessageSendOptions } from "../run/agent-adapter.ts";
import { createQueryStream } from "../run/query-stream.ts";
import { NO_RUNNING_AGENT } from "../run-queue/stale-queue-error.ts";
import { LoopQuery } from "./loop-query.ts";

export class PiAgentAdapter implements AgentAdapter {
  readonly #queries = new Map<string, LoopQuery>();

  query(input: AgentQuery): AsyncIterableIterator<SDKMessage> {
    let query: LoopQuery;
    return createQueryStream<SDKMessage>({
      start: (sink) => {
        query = new LoopQuery(input, sink);
        // Must happen before the first `await`, so that a stop right after the start finds the query.
        this.#queries.set(input.sessionId, query);
        query.start();
      },
      cleanUp: async () => {
        await query.cleanUp();
        if (this.#queries.get(input.sessionId) === query) this.#queries.delete(input.sessionId);
      },
    });
  }

  async abort(sessionId: string): Promise<void> {
    await this.#queries.get(sessionId)?.abort();
  }

  async pause(sessionId: string): Promise<void> {
    await this.#queries.get(sessionId)?.pause();
  }

  async suspendAll(): Promise<void> {
    await Promise.all([...this.#queries.values()].map((query) => query.pause()));
  }

  async sendQueuedMessage(
    sessionId: string,
    message: QueuedUserMessage,
    options?: QueuedMessageSendOptions,
  ): Promise<void> {
    const query = this.#queries.get(sessionId);
    if (!query) throw new Error(NO_RUNNING_AGENT);
    await query.sendQueuedMessage(message, options);
  }

  /** Only for what the model is told: the core decides about approvals. */
  async setPermissionMode(sessionId: string, mode: string): Promise<void> {
    this.#queries.get(sessionId)?.setPermissionMode(mode);
  }

  dispose(): void {
    for (const query of this.#queries.values()) query.dispose();
    this.#queries.clear();
  }
}
