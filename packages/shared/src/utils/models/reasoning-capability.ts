// The reasoning levels that one model offers, taken from its profile or from the model catalogue, and the rule that
// brings a wanted level onto them.
import type { ReasoningCapability, ReasoningLevel } from "../../types/model-channel.ts";
import { type EffortMap, PI_EXTENDED_THINKING_LEVELS, type ReasoningProfile } from "./reasoning-profiles.ts";

/** What a catalogue entry says about reasoning. */
export interface CatalogReasoning {
  reasoning: boolean;
  thinkingLevelMap?: EffortMap;
}

export function resolveReasoningCapability(
  profile: ReasoningProfile | undefined,
  catalog: CatalogReasoning | undefined,
): ReasoningCapability | undefined {
  if (profile) return { source: "profile", levels: [...profile.levels], defaultLevel: profile.defaultLevel };
  const levels = catalog ? getPiCatalogThinkingLevels(catalog) : [];
  if (levels.every((level) => level === "off")) return undefined;
  const capability: ReasoningCapability = { source: "pi-catalog", levels, defaultLevel: "high" };
  return { ...capability, defaultLevel: normalizeReasoningCapabilityLevel(capability, "high") };
}

export function getPiCatalogThinkingLevels({ reasoning, thinkingLevelMap = {} }: CatalogReasoning): ReasoningLevel[] {
  if (!reasoning) return [];
  return PI_EXTENDED_THINKING_LEVELS.filter((level) => {
    const value = thinkingLevelMap[level];
    const mustBeNamed = level === "xhigh" || level === "max";
    return value !== null && !(mustBeNamed && value === undefined);
  });
}

/** The wanted level itself, else the nearest offered one above it, else the nearest below. */
export function normalizeReasoningCapabilityLevel(
  capability: ReasoningCapability,
  level: ReasoningLevel | undefined,
): ReasoningLevel;
export function normalizeReasoningCapabilityLevel(
  capability: ReasoningCapability | undefined,
  level: ReasoningLevel | undefined,
): ReasoningLevel | undefined;
export function normalizeReasoningCapabilityLevel(
  capability: ReasoningCapability | undefined,
  level: ReasoningLevel | undefined,
): ReasoningLevel | undefined {
  if (!capability) return level;
  const { levels, defaultLevel } = capability;
  const wanted = level ?? defaultLevel;
  if (levels.includes(wanted)) return wanted;
  const position = PI_EXTENDED_THINKING_LEVELS.indexOf(wanted);
  const offered = (candidate: ReasoningLevel) => levels.includes(candidate);
  const nearest =
    position < 0
      ? undefined
      : (PI_EXTENDED_THINKING_LEVELS.slice(position).find(offered) ??
        PI_EXTENDED_THINKING_LEVELS.slice(0, position).findLast(offered));
  return nearest ?? levels[0];
}
