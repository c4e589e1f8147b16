// Finds a channel's model in the agent loop's catalogue, which knows its window, prices, input kinds and reasoning.
// Model ids differ between providers, so a Claude model is also found by its family and version.
import { OPENAI_MAX_PROFILE } from "@velmora/shared/utils/models/reasoning-profiles.ts";
import { type Api, loadModelCatalog, type Model, type ModelCatalog } from "../../agent-loop/agent-loop.ts";
import { candidatePiProviders, stripAgentSdkContextSuffix } from "./pi-providers.ts";

export type CatalogModel = Model<Api>;

export async function findPiCatalogModel(
  provider: string,
  modelId: string | undefined,
): Promise<CatalogModel | undefined> {
  if (!modelId) return undefined;
  const catalog = await loadModelCatalog();
  if (provider === "openai-codex") return findCatalogModelById(getCodexCatalogModels(catalog), modelId);
  if (provider === "xai") return findCatalogModelById(getCatalogModels(catalog, "xai"), modelId);

  const preferred = candidatePiProviders(provider);
  const others = catalog.getBuiltinProviders().filter((candidate) => !preferred.includes(candidate));
  for (const group of [preferred, others]) {
    for (const find of [findCatalogModelById, findClaudeCatalogModel]) {
      for (const name of group) {
        const found = find(getCatalogModels(catalog, name), modelId);
        if (found) return found;
      }
    }
  }
  return undefined;
}

/** If a provider's entries can't be read, it counts as having none, and the search goes on. */
function getCatalogModels(catalog: ModelCatalog, provider: string): CatalogModel[] {
  try {
    return catalog.getBuiltinModels(provider) ?? [];
  } catch {
    return [];
  }
}

export function findCatalogModelById(models: CatalogModel[], modelId: string): CatalogModel | undefined {
  const wanted = modelId.toLowerCase();
  const found =
    models.find((model) => model.id.toLowerCase() === wanted) ??
    models.find((model) => model.name.toLowerCase() === wanted);
  return found && applyPiModelCapabilityOverrides(found);
}

const DEEPSEEK_V4_FLASH_VISION_MODEL_IDS = ["deepseek-v4-flash", "deepseek-v4-flash-vision-exp"];

export function isDeepSeekVisionModel(modelId: string): boolean {
  return DEEPSEEK_V4_FLASH_VISION_MODEL_IDS.includes(stripAgentSdkContextSuffix(modelId).trim().toLowerCase());
}

/** The catalogue doesn't know yet that these models take images. */
function applyPiModelCapabilityOverrides(model: CatalogModel): CatalogModel {
  if (!isDeepSeekVisionModel(model.id) || model.input.includes("image")) return model;
  return { ...model, input: [...model.input, "image"] };
}

export function findClaudeCatalogModel(models: CatalogModel[], modelId: string): CatalogModel | undefined {
  const key = getClaudeFamilyKey(modelId);
  if (!key) return undefined;
  return models.find((model) => [model.id, model.name].some((text) => getClaudeFamilyKey(text, true) === key));
}

const FAMILY_FIRST =
  /claude[\s._:/-]+(?<family>opus|sonnet|haiku|fable)[\s._:/-]+(?<major>\d+)(?:[\s._:/-]+(?<minor>\d+))?/;
const VERSION_FIRST = /claude[\s._:/-]+(?<major>\d+)(?:[\s._:/-]+(?<minor>\d+))?[\s._:/-]+(?<family>opus|sonnet|haiku)/;

/** "sonnet-4-5" for every way to write that model. A major version alone is too vague, unless the caller accepts it. */
export function getClaudeFamilyKey(text: string, majorAlone = false): string | undefined {
  const lower = text.toLowerCase();
  const parts = (FAMILY_FIRST.exec(lower) ?? VERSION_FIRST.exec(lower))?.groups;
  if (!parts) return undefined;
  const { family, major, minor } = parts;
  if (minor) return `${family}-${major}-${minor}`;
  const isDistinct = majorAlone || family === "fable" || /[\s._:/-]promo$/.test(lower);
  return isDistinct ? `${family}-${major}` : undefined;
}

const CODEX_MAX_TOKENS = 128_000;

const CODEX_56: Partial<CatalogModel> = {
  api: "openai-codex-responses",
  provider: "openai-codex",
  baseUrl: "https://chatgpt.com/backend-api",
  reasoning: true,
  thinkingLevelMap: OPENAI_MAX_PROFILE.encodings["openai-responses"]?.effortMap,
  input: ["text", "image"],
  contextWindow: 372_000,
  maxTokens: CODEX_MAX_TOKENS,
};

/** What the Codex service really offers, laid over the catalogue's entries. */
const CODEX_MODEL_PATCHES: (Partial<CatalogModel> & { id: string })[] = [
  { id: "gpt-5.4", contextWindow: 272_000 },
  { id: "gpt-5.4-mini", contextWindow: 400_000 },
  { id: "gpt-5.5", contextWindow: 272_000 },
  { ...CODEX_56, id: "gpt-5.6-sol", name: "GPT-5.6 Sol", cost: prices(5, 30, 0.5) },
  { ...CODEX_56, id: "gpt-5.6-terra", name: "GPT-5.6 Terra", cost: prices(2.5, 15, 0.25) },
  { ...CODEX_56, id: "gpt-5.6-luna", name: "GPT-5.6 Luna", cost: prices(1, 6, 0.1) },
];

function prices(input: number, output: number, cacheRead: number): CatalogModel["cost"] {
  return { input, output, cacheRead, cacheWrite: 0 };
}

function getCodexCatalogModels(catalog: ModelCatalog): CatalogModel[] {
  return mergeCodexModels(getCatalogModels(catalog, "openai-codex"));
}

/**
 * Applies the patches to the catalogue's entries. A patch without such an entry becomes one itself if it has enough
 * members.
 */
export function mergeCodexModels(models: CatalogModel[]): CatalogModel[] {
  const merged = new Map(models.map((model) => [model.id, model]));
  for (const patch of CODEX_MODEL_PATCHES) {
    const entry = merged.get(patch.id);
    if (entry) merged.set(patch.id, { ...entry, ...patch });
    else if (isCompleteCatalogModel(patch)) merged.set(patch.id, patch);
  }
  return [...merged.values()];
}

function isCompleteCatalogModel(model: Partial<CatalogModel>): model is CatalogModel {
  const { name, api, provider, baseUrl, input, cost, contextWindow, maxTokens } = model;
  return Boolean(name && api && provider && baseUrl && input && cost && contextWindow && maxTokens);
}
