// How much a model is to think: as works have it by default, or as little as the model can.
import type { ModelManner } from "@velmora/shared/types/provider-adapter.ts";
import {
  getPiCatalogThinkingLevels,
  normalizeReasoningCapabilityLevel,
} from "@velmora/shared/utils/models/reasoning-capability.ts";

export interface ThinkingLevel {
  isOn: boolean;
  /** The provider's value of the level, where it has one. */
  effort?: string;
}

/** Undefined for a model that can't think, or that nobody knows how to ask. */
export function chooseThinking(
  { reasoning, thinkingLevelMap }: ModelManner,
  wanted = false,
): ThinkingLevel | undefined {
  const levels = getPiCatalogThinkingLevels({ reasoning, thinkingLevelMap });
  const [least] = levels;
  if (!least) return undefined;
  const offered = { source: "pi-catalog", levels, defaultLevel: "high" } as const;
  const level = wanted ? normalizeReasoningCapabilityLevel(offered, "high") : least;
  const isOn = level !== "off";
  return { isOn, effort: thinkingLevelMap?.[level] ?? (isOn ? level : undefined) };
}
