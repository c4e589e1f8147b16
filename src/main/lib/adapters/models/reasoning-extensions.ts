// Extensions of the agent loop that write a run's reasoning settings into its requests, for providers whose fields the
// loop doesn't fill itself. A request that needs no change goes out as it is.
import { isCodexFastModeSupportedModel } from "@velmora/shared/config/codex-fast-mode.ts";
import type { ReasoningLevel } from "@velmora/shared/types/model-channel.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import {
  type ReasoningProfile,
  type ReasoningTransport,
  resolveReasoningProfile,
} from "@velmora/shared/utils/models/reasoning-profiles.ts";
import type { ExtensionFactory, SimpleStreamOptions } from "../../agent-loop/agent-loop.ts";

export interface ReasoningRequestSettings {
  /** If absent, the profile is found by the request's model. */
  profile?: ReasoningProfile;
  thinkingLevel?: ReasoningLevel;
}

export function createDeepSeekReasoningRequestExtension(settings: ReasoningRequestSettings): ExtensionFactory {
  return rewriteRequests((body) => injectDeepSeekReasoningLevel(body, settings));
}

export function createOpenAIReasoningRequestExtension(settings: ReasoningRequestSettings): ExtensionFactory {
  return rewriteRequests((body) => injectOpenAIReasoningLevel(body, settings));
}

export function createCodexFastModeExtension({ fastMode }: { fastMode: boolean }): ExtensionFactory {
  return rewriteRequests((body) => (fastMode ? injectCodexFastMode(body) : body));
}

function rewriteRequests(rewrite: (body: unknown) => unknown): ExtensionFactory {
  return (api) => {
    api.on("before_provider_request", ({ payload }) => {
      const body = rewrite(payload);
      return body === payload ? undefined : body;
    });
  };
}

/** DeepSeek has its own switch and its own effort. Other members of the body that are about thinking are removed. */
export function injectDeepSeekReasoningLevel(body: unknown, settings: ReasoningRequestSettings): unknown {
  const found = findLevel(body, settings, "anthropic-messages", "deepseek-output-effort");
  if (!found) return body;
  const { thinking: _thinking, output_config: _config, ...rest } = found.body;
  if (found.level === "off") return { ...rest, thinking: { type: "disabled" } };
  return typeof found.effort === "string"
    ? { ...rest, thinking: { type: "enabled" }, output_config: { effort: found.effort } }
    : body;
}

/** Sets the effort. If the body has one already, that stays, unless the model must not reason. */
export function injectOpenAIReasoningLevel(body: unknown, settings: ReasoningRequestSettings): unknown {
  const found = findLevel(body, settings, "openai-responses", "openai-reasoning-effort");
  if (!found || found.effort === null) return body;
  const effort = found.effort ?? found.level;
  const { mode: _mode, ...reasoning } = isRecord(found.body.reasoning) ? found.body.reasoning : {};
  const isOpen = effort === "none" || reasoning.effort === undefined;
  return { ...found.body, reasoning: isOpen ? { ...reasoning, effort } : reasoning };
}

const CODEX_FAST_MODE_SERVICE_TIER = "priority";

export function injectCodexFastMode(body: unknown): unknown {
  if (!isRecord(body) || typeof body.model !== "string" || !isCodexFastModeSupportedModel(body.model)) return body;
  return { ...body, service_tier: CODEX_FAST_MODE_SERVICE_TIER };
}

/** Adds the fast mode to the options of a stream function that calls the provider directly. */
export function withCodexFastModeServiceTier(options: SimpleStreamOptions = {}): SimpleStreamOptions {
  return { ...options, serviceTier: CODEX_FAST_MODE_SERVICE_TIER } as SimpleStreamOptions;
}

/** The run's level on the model's own scale, with the provider's value for it; nothing when the body stays as it is. */
function findLevel(
  body: unknown,
  { profile: given, thinkingLevel }: ReasoningRequestSettings,
  transport: ReasoningTransport,
  kind: string,
): { body: Record<string, unknown>; level: ReasoningLevel; effort: string | null | undefined } | undefined {
  if (!isRecord(body) || !thinkingLevel) return undefined;
  const modelId = typeof body.model === "string" ? body.model : undefined;
  const profile = given ?? resolveReasoningProfile(modelId, transport);
  const encoding = profile?.encodings[transport];
  if (!profile || encoding?.kind !== kind) return undefined;
  const level = profile.normalize(thinkingLevel);
  return { body, level, effort: encoding.effortMap[level] };
}
