// A run that a person has stopped or paused is still at work for a moment, and may ask for the next tool.
import { once } from "node:events";
import { type AgentQuery, createAbortError } from "../../run/agent-adapter.ts";

type Tools = Pick<AgentQuery, "canUseTool" | "customTools">;

/**
 * As soon as one of the signals fires, no further tool runs and nobody is asked for approval. Such a call gets no
 * answer, because a refusal would reach the model, which would go on working. It ends with the run, and a resumed run
 * sees that it was cut off.
 */
export function holdWhenEnding({ canUseTool, customTools }: Tools, ending: readonly AbortSignal[]): Tools {
  const guard = async (signal: AbortSignal | undefined) => {
    if (!ending.some(({ aborted }) => aborted)) return;
    if (signal && !signal.aborted) await once(signal, "abort");
    throw createAbortError();
  };
  return {
    canUseTool:
      canUseTool &&
      (async (name, input, options) => {
        await guard(options.signal);
        return canUseTool(name, input, options);
      }),
    customTools: customTools?.map((tool) => ({
      ...tool,
      async execute(id, input, signal) {
        await guard(signal);
        return tool.execute(id, input, signal);
      },
    })),
  };
}
