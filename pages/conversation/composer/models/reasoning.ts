// The reasoning levels that a session's model supports, and the current one.
import { isCodexFastModeSupportedModel } from "@velmora/shared/config/codex-fast-mode.ts";
import type { ReasoningCapability, ReasoningLevel } from "@velmora/shared/types/model-channel.ts";
import {
  normalizeReasoningCapabilityLevel,
  resolveReasoningCapability,
} from "@velmora/shared/utils/models/reasoning-capability.ts";
import {
  inferReasoningTransport,
  normalizeReasoningLevel,
  resolveReasoningProfile,
} from "@velmora/shared/utils/models/reasoning-profiles.ts";
import { atom, useAtomValue, useSetAtom } from "jotai";
import { useEffect } from "react";
import { uiCopy } from "../../../rules/ui-copy.ts";
import { setMapKey } from "../../../state/collections.ts";
import { sessionFamily } from "../../../state/session-cells.ts";
import { settingAtom } from "../../../state/settings.ts";
import { type Session, sessionAtomFamily } from "../../session.ts";

export const REASONING_LEVEL_LABELS: Record<ReasoningLevel, string> = {
  off: "关闭",
  minimal: "最小",
  low: "低",
  medium: "中",
  high: "高",
  xhigh: "极高",
  max: "最大",
};

/** For models that don't report their levels. */
const DEFAULT_REASONING_LEVELS: ReasoningLevel[] = ["off", "low", "medium", "high", "xhigh"];

/** The core's answer for each model. It is valid until the model's channel changes. */
const capabilitiesAtom = atom(new Map<string, ReasoningCapability | null>());

function capabilityKey({ record, channelId, channel, modelId }: Session): string | undefined {
  return record && channelId && modelId ? [channelId, modelId, channel?.updatedAt].join(":") : undefined;
}

export interface Reasoning {
  /** Whether the model supports reasoning. */
  isAvailable: boolean;
  levels: ReasoningLevel[];
  level: ReasoningLevel;
  /** The level that is set when reasoning is switched on. */
  defaultLevel: ReasoningLevel;
  mode?: ReasoningCapability["mode"];
}

export const reasoningAtomFamily = sessionFamily((sessionId) =>
  atom((get): Reasoning => {
    const session = get(sessionAtomFamily(sessionId));
    const { record, channel, modelId } = session;
    const profile = record && resolveReasoningProfile(modelId, inferReasoningTransport(channel?.provider ?? ""));
    const capability =
      get(capabilitiesAtom).get(capabilityKey(session) ?? "") ?? resolveReasoningCapability(profile, undefined);

    const effort = get(settingAtom("agentEffort"));
    const fromSettings = get(settingAtom("agentThinking")).type === "adaptive" ? "high" : "off";
    const chosen = record?.reasoningLevel ?? record?.openAIThinkingLevel;
    const wanted = chosen ?? (effort === "max" ? "xhigh" : (effort ?? fromSettings));
    const offered =
      profile && capability?.source !== "official-cloud"
        ? normalizeReasoningLevel(profile, wanted)
        : normalizeReasoningCapabilityLevel(capability, wanted);
    const { levels = DEFAULT_REASONING_LEVELS, defaultLevel = "high", mode } = capability ?? {};
    return {
      isAvailable: capability?.levels.some((level) => level !== "off") ?? false,
      levels,
      level: offered ?? wanted,
      defaultLevel,
      mode,
    };
  }),
);

/** Returns the current setting as a text. Some models can only switch reasoning on or off. */
export function describeReasoning({ isAvailable, level, mode }: Reasoning): string {
  if (!isAvailable) return "思考深度不可调";
  if (mode === "toggle") return level === "off" ? uiCopy.reasoningOff : "开启";
  return REASONING_LEVEL_LABELS[level];
}

/** Requests the reasoning levels of the session's model if they aren't known yet. */
export function useReasoningCapability(sessionId: string): void {
  const session = useAtomValue(sessionAtomFamily(sessionId));
  const { channelId, modelId } = session;
  const key = capabilityKey(session);
  const isKnown = useAtomValue(capabilitiesAtom).has(key ?? "");
  const setCapabilities = useSetAtom(capabilitiesAtom);
  useEffect(() => {
    if (!key || isKnown) return;
    pageBridge
      .getPiReasoningCapability(channelId, modelId)
      .catch((error) => {
        console.error("[AgentView] 读取 Pi reasoning capability 失败:", error);
        return null;
      })
      .then((capability) => setCapabilities((known) => setMapKey(known, key, capability ?? null)));
  }, [key, isKnown, channelId, modelId, setCapabilities]);
}

export const isFastModeOfferedAtomFamily = sessionFamily((sessionId) =>
  atom((get) => {
    const { record, channel, modelId } = get(sessionAtomFamily(sessionId));
    return record !== undefined && channel?.provider === "openai-codex" && isCodexFastModeSupportedModel(modelId);
  }),
);
