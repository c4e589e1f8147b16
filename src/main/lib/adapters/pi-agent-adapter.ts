// Runs queries in this process: inside an agent process one at a time, in the core (when runs stay there) one per session.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { QueuedUserMessage } from "@velmora/shared/types/agent-runtime.ts";
import type { AgentAdapter, AgentQueryInput, QueuedMessageSendOptions } from "../run/agent-adapter.ts";
import { createQueryStream } from "../run/query-stream.ts";
import { AgentRun } from "./query-lifecycle.ts";

export class PiAgentAdapter implements AgentAdapter {
  readonly #runs = new Map<string, AgentRun>();

  query(input: AgentQueryInput): AsyncIterableIterator<SDKMessage> {
    let run: AgentRun;
    return createQueryStream<SDKMessage>({
      start: (queue) => {
        run = new AgentRun(input, queue);
        // Before anything is awaited, so that a stop right after the start finds it.
        this.#runs.set(input.sessionId, run);
        run.start();
      },
      cleanUp: async () => {
        await run.cleanUp();
        if (this.#runs.get(input.sessionId) === run) this.#runs.delete(input.sessionId);
      },
    });
  }

  async abort(sessionId: string): Promise<void> {
    await this.#runs.get(sessionId)?.abort();
  }

  async pause(sessionId: string): Promise<void> {
    await this.#runs.get(sessionId)?.pause();
  }

  async suspendAll(): Promise<void> {
    await Promise.all([...this.#runs.values()].map((run) => run.pause()));
  }

  async sendQueuedMessage(
    sessionId: string,
    message: QueuedUserMessage,
    options?: QueuedMessageSendOptions,
  ): Promise<void> {
    const run = this.#runs.get(sessionId);
    if (!run) throw new Error("当前会话没有正在运行的 Agent");
    await run.sendQueuedMessage(message, options);
  }

  /** The core decides about approvals, so there is nothing to change here. */
  async setPermissionMode(): Promise<void> {}

  dispose(): void {
    for (const run of this.#runs.values()) run.dispose();
    this.#runs.clear();
  }
}
