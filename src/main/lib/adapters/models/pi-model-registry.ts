// Registers a channel's model with the agent loop, for one session. Every session has a runtime of its own, so runs
// never share a credential or a registration.
import {
  normalizeAnthropicBaseUrlForSdk,
  normalizeOpenAIBaseUrlForSdk,
  resolveAnthropicMessagesUrl,
} from "@velmora/core/providers/base-urls.ts";
import { getVelmoraUserAgent, requiresVelmoraUserAgent } from "@velmora/core/providers/user-agent.ts";
import type { OfficialCloudMetadata } from "@velmora/shared/types/model-channel.ts";
import { extractZhipuCodingTeamApiToken } from "@velmora/shared/utils/models/zhipu-credentials.ts";
import type { AgentLoop, Api, Model, ModelRuntime } from "../../agent-loop/agent-loop.ts";
import { createMemoryCredentials } from "../../agent-loop/memory-credentials.ts";
import { resolvePiModelDefaults } from "./pi-model-defaults.ts";
import { normalizePiApi, stripAgentSdkContextSuffix, supportsPiDeveloperRole } from "./pi-providers.ts";

export interface ModelBuildInput {
  sessionId: string;
  provider?: string;
  model?: string;
  channelName?: string;
  baseUrl?: string;
  apiKey?: string;
  /** What the cloud says about an official model. */
  officialModelLimits?: OfficialCloudMetadata;
  /** Gets a new credential. Present if each request of the channel needs one of its own. */
  freshOfficialApiKey?: () => Promise<string>;
}

export async function buildModel(
  { ModelRuntime }: Pick<AgentLoop, "ModelRuntime">,
  input: ModelBuildInput,
): Promise<{ modelRuntime: ModelRuntime; model: Model<Api> }> {
  const { provider = "anthropic", officialModelLimits: limits, freshOfficialApiKey } = input;
  if (provider === "openai-codex" || provider === "xai") {
    throw new Error("订阅模型直连已停用，请选择Velmora云模型");
  }
  const modelId = stripAgentSdkContextSuffix(input.model);
  const { api, reasoning, thinkingLevelMap, ...traits } = await resolvePiModelDefaults(provider, modelId, limits);
  const baseUrl = normalizePiBaseUrl(input.baseUrl, api, provider);
  if (!baseUrl) throw new Error(`渠道 ${input.channelName || provider} 缺少 Base URL`);

  const modelRuntime = await ModelRuntime.create({
    credentials: createMemoryCredentials(),
    modelsPath: null,
    allowModelNetwork: false,
    refreshOnCreate: false,
  });
  // The agent loop only sends thoughts back to the provider name that they came from. So the name must not depend on
  // the session: a fork needs the same one.
  const name = `velmora-${provider}`;
  const id = modelId || "default";
  const credential = resolvePiApiKey(provider, input.apiKey ?? "");
  const compat = supportsPiDeveloperRole(provider) ? traits.compat : { ...traits.compat, supportsDeveloperRole: false };
  modelRuntime.registerProvider(name, {
    name: input.channelName || name,
    apiKey: asLiteral(credential),
    headers: buildPiRequestHeaders(provider, credential),
    api,
    baseUrl,
    models: [
      {
        id,
        name: modelId || "Default",
        api,
        baseUrl,
        reasoning,
        thinkingLevelMap,
        compat: Object.keys(compat).length > 0 ? compat : undefined,
        input: traits.input,
        cost: traits.cost,
        contextWindow: traits.contextWindow,
        maxTokens: traits.maxTokens,
      },
    ],
  });
  if (freshOfficialApiKey) renewCredentials(modelRuntime, freshOfficialApiKey);

  const model = modelRuntime.getModel(name, id);
  if (!model) throw new Error(`Pi model registration failed: ${id}`);
  return { modelRuntime, model };
}

/** The base URL as the agent loop wants it: it adds version and endpoint itself. */
export function normalizePiBaseUrl(baseUrl: string | undefined, api: string, provider: string): string | undefined {
  const url = baseUrl?.trim();
  if (!url) return undefined;
  if (api === "anthropic-messages") {
    return normalizeAnthropicBaseUrlForSdk(resolveAnthropicMessagesUrl(url, provider));
  }
  if (api === "openai-responses" || provider === "custom") return normalizeOpenAIBaseUrlForSdk(url);
  if (api === "mistral-conversations") return url.replace(/(\/v1)?\/*$/, "");
  return url.replace(/\/$/, "");
}

function resolvePiApiKey(provider: string, apiKey: string): string {
  return provider === "zhipu-coding-team" ? extractZhipuCodingTeamApiToken(apiKey) : apiKey;
}

function buildPiRequestHeaders(provider: string, credential: string): Record<string, string> | undefined {
  if (normalizePiApi(provider) !== "anthropic-messages") return undefined;
  return {
    Authorization: asLiteral(`Bearer ${credential}`),
    ...(requiresVelmoraUserAgent(provider) && { "User-Agent": asLiteral(getVelmoraUserAgent()) }),
  };
}

/**
 * Protects a value from the agent loop, which would run it as a command if it begins with "!", and fill in environment
 * variables for "$NAME".
 */
function asLiteral(value: string): string {
  return value.replaceAll("$", "$$$$").replace(/^!/, "$!");
}

/**
 * Gives every request a new credential. A summary has already looked one up, and passes it along. The header from the
 * registration is replaced as well: it holds the first credential, which has been revoked by then.
 */
function renewCredentials(runtime: ModelRuntime, freshApiKey: () => Promise<string>): void {
  const lookUp = runtime.getAuth.bind(runtime);
  const lookUpFresh = async (target: Model<Api>, overrides?: Parameters<typeof lookUp>[1]) => {
    const found = await lookUp(target, overrides);
    if (!found) return found;
    const apiKey = overrides?.apiKey ?? (await freshApiKey());
    const { headers } = found.auth;
    const renewed = headers?.Authorization ? { ...headers, Authorization: `Bearer ${apiKey}` } : headers;
    return { ...found, auth: { ...found.auth, apiKey, headers: renewed } };
  };
  runtime.getAuth = lookUpFresh as ModelRuntime["getAuth"];
}
