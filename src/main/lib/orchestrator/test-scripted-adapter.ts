// An adapter for tests: each query plays the next script, which reports messages as the real one would.
import { randomUUID } from "node:crypto";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { QueuedUserMessage } from "@velmora/shared/types/agent-runtime.ts";
import type { AgentAdapter, AgentQuery, QueuedMessageSendOptions } from "../run/agent-adapter.ts";
import { createQueryStream } from "../run/query-stream.ts";

export interface ScriptedRun {
  query: AgentQuery;
  push(message: SDKMessage): void;
  /** Fires when the run is aborted or paused. */
  signal: AbortSignal;
  isPaused(): boolean;
}

/** Resolves when the run is over; what it throws is how the query fails. */
export type Script = (run: ScriptedRun) => Promise<void> | void;

export interface ScriptedAdapter extends AgentAdapter {
  /** Played one after another; the last one again and again. */
  scripts: Script[];
  queries: AgentQuery[];
  injected: QueuedUserMessage[];
  /** Set to make the adapter refuse further messages. */
  refusal?: Error;
}

interface Running {
  controller: AbortController;
  paused: boolean;
  over: Promise<void>;
}

export function createScriptedAdapter(...scripts: Script[]): ScriptedAdapter {
  const running = new Map<string, Running>();
  const end = async (sessionId: string, paused: boolean) => {
    const run = running.get(sessionId);
    if (!run) return;
    run.paused = paused;
    run.controller.abort();
    await run.over;
  };
  const adapter: ScriptedAdapter = {
    scripts,
    queries: [],
    injected: [],
    query(query) {
      const { sessionId } = query;
      return createQueryStream<SDKMessage>({
        start(queue) {
          adapter.queries.push(query);
          const script = adapter.scripts.length > 1 ? adapter.scripts.shift()! : adapter.scripts[0]!;
          const controller = new AbortController();
          const run: Running = { controller, paused: query.beginsPaused === true, over: Promise.resolve() };
          if (run.paused) controller.abort();
          running.set(sessionId, run);
          run.over = (async () => {
            try {
              await script({ query, push: queue.push, signal: controller.signal, isPaused: () => run.paused });
              queue.end();
            } catch (error) {
              queue.fail(error);
            }
          })();
        },
        async cleanUp() {
          await end(sessionId, false);
          running.delete(sessionId);
        },
      });
    },
    abort: (sessionId) => end(sessionId, false),
    pause: (sessionId) => end(sessionId, true),
    async suspendAll() {
      await Promise.all([...running.keys()].map((sessionId) => end(sessionId, true)));
    },
    async sendQueuedMessage(sessionId, message, _options?: QueuedMessageSendOptions) {
      if (adapter.refusal) throw adapter.refusal;
      if (!running.has(sessionId)) throw new Error("当前会话没有正在运行的 Agent");
      adapter.injected.push(message);
    },
    async setPermissionMode() {},
    dispose() {
      for (const run of running.values()) run.controller.abort();
      running.clear();
    },
  };
  return adapter;
}

export function answer(text: string, fields: Partial<Extract<SDKMessage, { type: "assistant" }>> = {}): SDKMessage {
  return {
    type: "assistant",
    uuid: randomUUID(),
    message: { content: text ? [{ type: "text", text }] : [] },
    parent_tool_use_id: null,
    ...fields,
  };
}

export function result(fields: Partial<Extract<SDKMessage, { type: "result" }>> = {}): SDKMessage {
  const usage = { input_tokens: 1, output_tokens: 1 };
  return { type: "result", subtype: "success", terminal_reason: "completed", usage, ...fields };
}

/** Answers with these texts and ends well. */
export function reply(...texts: string[]): Script {
  return ({ push, query }) => {
    query.onDurablePending?.(true);
    for (const text of texts) push(answer(text));
    query.onDurablePending?.(false);
    push(result());
  };
}

/** Works until it is stopped or paused, and then ends as the real adapter does. */
export function workUntilStopped(text = "working"): Script {
  return async ({ push, signal, isPaused, query }) => {
    query.onDurablePending?.(true);
    push(answer(text));
    await new Promise<void>((resolve) => {
      if (signal.aborted) resolve();
      signal.addEventListener("abort", () => resolve(), { once: true });
    });
    query.onDurablePending?.(isPaused());
    if (isPaused()) push(result({ subtype: "paused", terminal_reason: "paused" }));
  };
}
