// TEMPORARY until the models area is there.
import type { AgentQueryInput } from "../run/agent-adapter.ts";
import type { AgentLoop } from "./agent-loop.ts";

export const isMalformedResponseError = (text: string) => /JSON/.test(text);
export const isTransientNetworkError = (text: string) => /terminated|ECONN|fetch failed/.test(text);
export const stripProviderMeta = (text: string) => text.replace(/\n\[pi-error-meta.*\]$/, "");
export const isPromptTooLongError = (...values: unknown[]) =>
  /prompt is too long|context_length_exceeded|maximum context length|context window/i.test(values.join(" "));
export const mapSDKErrorToTypedError = (_code: string, message: string, _original: string) => ({ message });
export async function recordAgentRunError(
  _folder: string,
  _sessionId: string,
  _stage: string,
  _error: unknown,
  _secrets: string[],
) {}

const APIS: Record<string, string> = { openai: "openai-completions", "openai-responses": "openai-responses" };
export async function buildModel(loop: AgentLoop, input: AgentQueryInput) {
  if (!input.baseUrl) throw new Error(`渠道 ${input.channelName} 缺少 Base URL`);
  const map = new Map();
  const runtime = await loop.ModelRuntime.create({
    credentials: {
      read: async (id: string) => map.get(id),
      list: async () => [],
      modify: async () => undefined,
      delete: async () => {},
    } as never,
    modelsPath: null,
    allowModelNetwork: false,
    refreshOnCreate: false,
  } as never);
  const api = APIS[input.provider ?? ""] ?? "anthropic-messages";
  const name = `velmora-${input.provider}-${input.sessionId}`;
  const id = input.model ?? "default";
  runtime.registerProvider(name, {
    name,
    apiKey: input.apiKey,
    api,
    baseUrl: input.baseUrl,
    models: [
      {
        id,
        name: id,
        api,
        baseUrl: input.baseUrl,
        reasoning: false,
        input: ["text", "image"],
        cost: { input: 1, output: 2, cacheRead: 0.1, cacheWrite: 0 },
        contextWindow: input.officialModelLimits?.contextWindow ?? 200000,
        maxTokens: 8000,
      },
    ],
  } as never);
  return { modelRuntime: runtime, model: runtime.getModel(name, id)! };
}
