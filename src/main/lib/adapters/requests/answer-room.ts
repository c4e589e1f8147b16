// Asks for an answer of a useful length, also when the context window looks full. The agent loop would otherwise ask for
// a single token, and the model's one word would count as its answer. If there is really no room, the provider refuses
// the request, and the conversation is summarised or the person is told.
import { estimateMostTokens } from "@velmora/shared/utils/estimate-tokens.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import type { StreamFn } from "../../agent-loop/agent-loop.ts";

const SHORTEST_ANSWER = 4_096;
/** What the protocols call the length of the answer. */
const LIMITS = ["max_tokens", "max_completion_tokens", "max_output_tokens"];

export function leaveRoomForAnswer(stream: StreamFn): StreamFn {
  return (model, context, given) => {
    const options = { ...given, ...limitAnswer(model, context, given?.maxTokens) };
    return stream(model, context, {
      ...options,
      async onPayload(payload, target) {
        const outgoing = (await options.onPayload?.(payload, target)) ?? payload;
        return raiseLimit(outgoing, Math.min(SHORTEST_ANSWER, options.maxTokens ?? model.maxTokens));
      },
    });
  };
}

/** The share of the window that an answer may always take. */
const ANSWER_SHARE = 0.1;

/**
 * The agent loop takes Chinese text for half of its size until an answer has told it. A provider that adds the answer's
 * limit to it would then refuse the request.
 */
function limitAnswer(
  { contextWindow, maxTokens }: Parameters<StreamFn>[0],
  { messages }: Parameters<StreamFn>[1],
  wanted = maxTokens,
) {
  const { counted, later } = splitAtCount(messages);
  // The results of tools have details, which aren't sent.
  const contents = later.map(({ content }) => content);
  const text = JSON.stringify(contents, (_name, value) => (value?.type === "image" ? "" : value));
  const left = contextWindow - counted - 1.2 * estimateMostTokens(text);
  const limit = Math.ceil(Math.max(left, contextWindow * ANSWER_SHARE, SHORTEST_ANSWER));
  return contextWindow > 0 && limit < wanted ? { maxTokens: limit } : undefined;
}

/** The last answer that tells the length of all before it. None does when the conversation was summarised since. */
function splitAtCount(messages: Parameters<StreamFn>[1]["messages"]) {
  let latest = 0;
  let split = { counted: 0, later: messages.slice() };
  for (const [index, message] of messages.entries()) {
    if (message.role === "assistant" && message.timestamp >= latest && message.usage.totalTokens > 0) {
      split = { counted: message.usage.totalTokens, later: messages.slice(index + 1) };
    }
    latest = Math.max(latest, message.timestamp);
  }
  return split;
}

function raiseLimit(payload: unknown, least: number): unknown {
  if (!isRecord(payload)) return payload;
  const limit = LIMITS.find((name) => typeof payload[name] === "number");
  return limit ? { ...payload, [limit]: Math.max(Number(payload[limit]), least) } : payload;
}
