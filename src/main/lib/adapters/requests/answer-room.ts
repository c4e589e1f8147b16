// Asks for an answer of a useful length, also when the context window looks full. The agent loop would otherwise ask for
// a single token, and the model's one word would count as its answer. If there is really no room, the provider refuses
// the request, and the conversation is summarised or the person is told.
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import type { StreamFn } from "../../agent-loop/agent-loop.ts";

const SHORTEST_ANSWER = 4_096;
/** What the protocols call the length of the answer. */
const LIMITS = ["max_tokens", "max_completion_tokens", "max_output_tokens"];

export function leaveRoomForAnswer(stream: StreamFn): StreamFn {
  return (model, context, options) =>
    stream(model, context, {
      ...options,
      async onPayload(payload, target) {
        const outgoing = (await options?.onPayload?.(payload, target)) ?? payload;
        return raiseLimit(outgoing, Math.min(SHORTEST_ANSWER, options?.maxTokens ?? model.maxTokens));
      },
    });
}

function raiseLimit(payload: unknown, least: number): unknown {
  if (!isRecord(payload)) return payload;
  const limit = LIMITS.find((name) => typeof payload[name] === "number");
  return limit ? { ...payload, [limit]: Math.max(Number(payload[limit]), least) } : payload;
}
