// Claude and Qwen only keep what a request marks, and read the rest anew at the full price. The agent loop marks the end
// of each request. What is left to do is done here, for the servers that are known to take it.
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import type { StreamFn } from "../../agent-loop/agent-loop.ts";
import type { AgentQuery } from "../../run/agent-adapter.ts";

export function keepConversation(
  stream: StreamFn,
  { model: id = "", isUnattended, officialModelLimits }: AgentQuery,
): StreamFn {
  const { maker = "", api, compat } = officialModelLimits?.dialect ?? {};
  const speaksClaude =
    api === "anthropic-messages" && ["anthropic", "openrouter"].includes(maker) && /claude/i.test(id);
  if (!speaksClaude && !compat?.cacheControlFormat) return stream;
  return (model, context, options) => {
    // A summary wants nothing to be kept, since no other request begins like it.
    if (options?.cacheRetention) return stream(model, context, options);
    return stream(model, context, {
      ...options,
      // People often answer after more than the usual five minutes. In other requests, the agent loop would add fields
      // that some servers refuse.
      ...(speaksClaude && !isUnattended && { cacheRetention: "long" }),
      async onPayload(payload, target) {
        return markLastRequest((await options?.onPayload?.(payload, target)) ?? payload);
      },
    });
  };
}

interface Part {
  type?: string;
  cache_control?: unknown;
}

interface Message {
  role: string;
  content?: string | Part[] | null;
}

/**
 * Also marks where the last request has ended. From its own end, a provider only looks back over 20 parts, and an answer
 * may have called more tools than that.
 */
function markLastRequest(payload: unknown): unknown {
  if (!isRecord(payload) || !Array.isArray(payload.messages)) return payload;
  const messages: Message[] = payload.messages;
  const mark = messages.flatMap(partsOf).findLast(({ cache_control }) => cache_control)?.cache_control;
  const answer = messages.findLastIndex(({ role }) => role === "assistant");
  const end = messages.findLastIndex(
    (message, index) => index < answer && message.role !== "assistant" && partsOf(message).some(canBeMarked),
  );
  if (!mark || end < 0) return payload;
  const parts = partsOf(messages[end]!);
  const last = parts.findLastIndex(canBeMarked);
  const content = parts.with(last, { ...parts[last], cache_control: mark });
  return { ...payload, messages: messages.with(end, { ...messages[end]!, content }) };
}

function partsOf({ content }: Message): Part[] {
  if (typeof content === "string") return content ? [{ type: "text", text: content } as Part] : [];
  return content ?? [];
}

/** Pictures in chat completions can't be. */
const canBeMarked = ({ type }: Part) => type !== "image_url";
