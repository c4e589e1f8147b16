// Asks a model the way the program's runs do, through the agent loop's own protocol clients.
import { type AssistantMessage, type Context, type Model, normalizeContext } from "@earendil-works/pi-ai";
import { streamSimple as askMessages } from "@earendil-works/pi-ai/api/anthropic-messages";
import { streamSimple as askCompletions } from "@earendil-works/pi-ai/api/openai-completions";
import { streamSimple as askResponses } from "@earendil-works/pi-ai/api/openai-responses";
import type { ModelProtocol } from "./model-protocols.ts";

interface ModelTarget {
  protocol: ModelProtocol;
  /** All that stands before "/messages", "/chat/completions" and "/responses". */
  baseUrl: string;
  model?: string;
  apiKey?: string;
  signal?: AbortSignal;
}

/** The finished answer. A failure comes back as one, too: see `stopReason` and `errorMessage`. */
export async function askModel(target: ModelTarget, context: Context): Promise<AssistantMessage> {
  const { protocol, baseUrl, model = "m1", apiKey = "key", signal } = target;
  const options = { apiKey, signal, maxRetries: 0 };
  const transcript = normalizeContext(context);
  const shape = {
    id: model,
    name: model,
    provider: "test",
    reasoning: false,
    input: ["text" as const],
    cost: { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 },
    contextWindow: 128_000,
    maxTokens: 4_000,
  };
  if (protocol === "anthropic") {
    // This client appends "/v1/messages" itself.
    const asked: Model<"anthropic-messages"> = {
      ...shape,
      api: "anthropic-messages",
      baseUrl: baseUrl.replace(/\/v1$/, ""),
    };
    return askMessages(asked, transcript, options).result();
  }
  if (protocol === "openai") {
    return askCompletions({ ...shape, api: "openai-completions", baseUrl }, transcript, options).result();
  }
  return askResponses({ ...shape, api: "openai-responses", baseUrl }, transcript, options).result();
}

export function question(text: string): Context {
  return { messages: [{ role: "user", content: text, timestamp: 0 }] };
}
