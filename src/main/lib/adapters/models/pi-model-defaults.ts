// How a channel's model is to be asked: its protocol and fields, reasoning levels, window, limits, prices and kinds of
// input. All requests to models use this, whether for a session, a chat or a title. What the channel's service says
// comes first, then the model's reasoning profile, then the model catalogue.
import type {
  ModelDialect,
  ModelInputKind,
  OfficialCloudMetadata,
  ReasoningCapability,
} from "@velmora/shared/types/model-channel.ts";
import {
  inferAgentSdkContextWindow,
  inferCodexAlignedGPT5ContextWindow,
} from "@velmora/shared/utils/models/context-window.ts";
import {
  normalizeReasoningCapabilityLevel,
  resolveReasoningCapability,
} from "@velmora/shared/utils/models/reasoning-capability.ts";
import {
  type EffortMap,
  PI_EXTENDED_THINKING_LEVELS,
  type ReasoningEncodingKind,
  resolveReasoningProfile,
} from "@velmora/shared/utils/models/reasoning-profiles.ts";
import { type CatalogModel, findPiCatalogModel, isDeepSeekVisionModel } from "./pi-model-catalog.ts";
import { normalizePiApi, stripAgentSdkContextSuffix, toReasoningTransport } from "./pi-providers.ts";

/** The agent loop's `compat`: which fields a request may have. Only the flags that are read or set here are named. */
export interface PiCompatFlags {
  forceAdaptiveThinking?: boolean;
  supportsReasoningEffort?: boolean;
  supportsDeveloperRole?: boolean;
  requiresReasoningContentOnAssistantMessages?: boolean;
  maxTokensField?: "max_tokens" | "max_completion_tokens";
  thinkingFormat?: string;
  zaiToolStream?: boolean;
  [other: string]: unknown;
}

export interface PiModelDefaults {
  api: string;
  /**
   * The company that made the model, if its own server answers, by its name in the model catalogue. Absent if the
   * server is a relay, since nobody knows what is behind it.
   */
  maker?: string;
  /** False if the model has no reasoning, or if it isn't known how to ask for it. */
  reasoning: boolean;
  /** The provider's value for each level. Null: the level isn't offered. If "off" is null, the model always reasons. */
  thinkingLevelMap?: EffortMap;
  compat: PiCompatFlags;
  input: ModelInputKind[];
  cost: CatalogModel["cost"];
  contextWindow: number;
  maxTokens: number;
}

const ZERO_MODEL_COST = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };
const DEFAULT_CONTEXT_WINDOW = 200_000;
const DEFAULT_MAX_TOKENS = 64_000;

export async function resolvePiModelDefaults(
  provider: string,
  modelId?: string,
  official?: OfficialCloudMetadata,
): Promise<PiModelDefaults> {
  if (official?.dialect) return readDialect(official, official.dialect, modelId);
  const defaults = await guessModelDefaults(provider, modelId);
  if (!official) return defaults;
  const { contextWindow, maxTokens, input = defaults.input, supportsDeveloperRole = false } = official;
  return {
    ...defaults,
    reasoning: official.reasoning,
    thinkingLevelMap: officialLevelMap(official) ?? defaults.thinkingLevelMap,
    compat: { ...defaults.compat, supportsDeveloperRole },
    input,
    contextWindow,
    maxTokens,
  };
}

function readDialect(official: OfficialCloudMetadata, dialect: ModelDialect, modelId?: string): PiModelDefaults {
  const { api, maker, compat, cost = ZERO_MODEL_COST } = dialect;
  const { reasoning, input = ["text", "image"], contextWindow, maxTokens, supportsDeveloperRole } = official;
  const profile = dialect.thinkingLevelMap ? undefined : compilePiReasoningCapabilities(api, modelId);
  // Only OpenAI's own server is sure to know that role.
  const knowsDeveloperRole = supportsDeveloperRole ?? maker === "openai";
  return {
    api,
    maker,
    reasoning,
    thinkingLevelMap: dialect.thinkingLevelMap ?? (maker ? undefined : profile?.thinkingLevelMap),
    compat: { ...(!maker && profile?.compat), ...compat, supportsDeveloperRole: knowsDeveloperRole },
    input,
    cost,
    contextWindow,
    maxTokens,
  };
}

/** Names every level, or the agent loop would lower the highest ones without a word. */
function officialLevelMap({ reasoningLevels: offered }: OfficialCloudMetadata): EffortMap | undefined {
  if (!offered?.length) return undefined;
  const value = (level: string) => (level === "off" ? "none" : level);
  return Object.fromEntries(
    PI_EXTENDED_THINKING_LEVELS.map((level) => [level, offered.includes(level) ? value(level) : null]),
  );
}

async function guessModelDefaults(provider: string, modelId?: string): Promise<PiModelDefaults> {
  const entry = await findPiCatalogModel(provider, modelId);
  const api = resolvePiApi(provider, entry);
  const profile = compilePiReasoningCapabilities(api, modelId);
  const isAdaptive = api === "anthropic-messages" && entry?.api === api && shouldForcePiAdaptiveThinking(entry);
  return {
    api,
    reasoning: entry?.reasoning ?? true,
    thinkingLevelMap: profile?.thinkingLevelMap ?? entry?.thinkingLevelMap,
    compat: { ...profile?.compat, ...(isAdaptive && { forceAdaptiveThinking: true }) },
    input: entry ? [...entry.input] : ["text", "image"],
    cost: { ...(entry?.cost ?? ZERO_MODEL_COST) },
    contextWindow: inferContextWindow(provider, modelId, entry),
    maxTokens: inferMaxTokens(provider, modelId, entry),
  };
}

/** Of all providers, only this one speaks several protocols, chosen by the model. */
function resolvePiApi(provider: string, entry: CatalogModel | undefined): string {
  return (provider === "opencode-go-openai" && entry?.api) || normalizePiApi(provider);
}

function shouldForcePiAdaptiveThinking(entry: CatalogModel): boolean {
  return Boolean((entry.compat as PiCompatFlags | undefined)?.forceAdaptiveThinking);
}

const ZAI: PiCompatFlags = { supportsDeveloperRole: false, thinkingFormat: "zai", zaiToolStream: true };

const FLAGS_BY_ENCODING: Record<ReasoningEncodingKind, PiCompatFlags> = {
  "adaptive-effort": { forceAdaptiveThinking: true },
  "deepseek-output-effort": {},
  "openai-reasoning-effort": { supportsReasoningEffort: true },
  "zai-thinking-effort": { ...ZAI, supportsReasoningEffort: true },
  "zai-toggle": { ...ZAI, supportsReasoningEffort: false },
  "anthropic-manual": {},
};

/** What the model's reasoning profile means to the agent loop. */
export function compilePiReasoningCapabilities(
  api: string,
  modelId: string | undefined,
): { compat: PiCompatFlags; thinkingLevelMap: EffortMap } | undefined {
  const transport = toReasoningTransport(api);
  const encoding = resolveReasoningProfile(modelId, transport)?.encodings[transport];
  return encoding && { compat: FLAGS_BY_ENCODING[encoding.kind], thinkingLevelMap: encoding.effortMap };
}

function inferContextWindow(provider: string, modelId: string | undefined, entry: CatalogModel | undefined): number {
  const aligned = inferCodexAlignedGPT5ContextWindow(modelId);
  if (aligned) return aligned;
  const windows = [entry?.contextWindow, inferAgentSdkContextWindow(modelId, provider)];
  return Math.max(...windows.map((window) => window ?? DEFAULT_CONTEXT_WINDOW));
}

const VOLCENGINE_PROVIDERS = ["doubao", "doubao-api", "ark-coding-plan"];
const VOLCENGINE_GLM_MAX_TOKENS = 128_000;
const GLM_53_MAX_TOKENS = 131_072;

function inferMaxTokens(provider: string, modelId = "", entry: CatalogModel | undefined): number {
  const id = modelId.toLowerCase();
  if (VOLCENGINE_PROVIDERS.includes(provider) && (id === "glm-5.2" || id === "glm-5.3")) {
    return VOLCENGINE_GLM_MAX_TOKENS;
  }
  return entry?.maxTokens ?? (id === "glm-5.3" ? GLM_53_MAX_TOKENS : DEFAULT_MAX_TOKENS);
}

/** The reasoning levels that the model offers; none when it can't reason or nobody knows. */
export async function resolvePiReasoningCapability(
  provider: string,
  modelId: string | undefined,
  official?: OfficialCloudMetadata,
): Promise<ReasoningCapability | undefined> {
  if (official?.reasoning === false) return { source: "official-cloud", levels: ["off"], defaultLevel: "off" };
  const levels = official?.reasoningLevels ?? [];
  if (levels[0]) {
    const { reasoningMode: mode, dialect } = official ?? {};
    const offered = { source: "official-cloud" as const, levels: [...levels], defaultLevel: levels[0] };
    const defaultLevel =
      dialect || levels.includes("high") ? normalizeReasoningCapabilityLevel(offered, "high") : levels[0];
    return { ...offered, defaultLevel, ...(mode && { mode }) };
  }
  const id = stripAgentSdkContextSuffix(modelId);
  const entry = await findPiCatalogModel(provider, id);
  const profile = resolveReasoningProfile(id, toReasoningTransport(resolvePiApi(provider, entry)));
  return resolveReasoningCapability(profile, entry);
}

/** The adapter through which an image reaches this model itself; none when it can't see images. */
export async function resolvePiVisionRelayRoute(
  provider: string,
  modelId: string | undefined,
): Promise<{ adapterProvider: string } | undefined> {
  const id = stripAgentSdkContextSuffix(modelId);
  if (!id || provider === "opencode-go-openai") return undefined;
  const seesImages = isDeepSeekVisionModel(id) || (await findPiCatalogModel(provider, id))?.input.includes("image");
  return seesImages ? { adapterProvider: provider } : undefined;
}
