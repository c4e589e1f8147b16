// The environment in which a run's tools start programs. It is the only place that holds the run's credential: the
// core's own environment never does, since every child process inherits that, and several runs share it.
import { normalizeAnthropicBaseUrlForSdk } from "@velmora/core/providers/base-urls.ts";
import { getVelmoraUserAgent } from "@velmora/core/providers/user-agent.ts";
import type { AgentRuntimeEnv } from "@velmora/shared/types/agent-runtime.ts";
import type { ModelProvider } from "@velmora/shared/types/model-channel.ts";
import { extractZhipuCodingTeamApiToken } from "@velmora/shared/utils/models/zhipu-credentials.ts";
import type { RunServices } from "../../run/run-needs.ts";
import { mergeRuntimeEnv } from "../../run/runtime-env.ts";
import { getSettings } from "../../settings/settings-service.ts";
import { getAgentDataDir, getSdkConfigDir } from "../../storage/config-paths.ts";

const ANTHROPIC_PUBLIC_ENDPOINT = "https://api.anthropic.com";

const AGENT_SWITCHES = {
  CLAUDE_CODE_MAX_OUTPUT_TOKENS: "64000",
  CLAUDE_CODE_ENABLE_TASKS: "true",
  CLAUDE_CODE_DISABLE_WORKFLOWS: "1",
  CLAUDE_CODE_DISABLE_EXPERIMENTAL_BETAS: "1",
  ENABLE_TOOL_SEARCH: "false",
  CLAUDE_CODE_ATTRIBUTION_HEADER: "0",
  VELMORA_NOWLEDGE_MEM_ENABLED: "0",
};

const PROVIDER_SWITCHES: Partial<Record<ModelProvider, Record<string, string>>> = {
  minimax: { API_TIMEOUT_MS: "3000000", CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1" },
  "qianfan-token-plan": { CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1" },
};

export interface RunConnection {
  apiKey: string;
  provider: ModelProvider;
  baseUrl?: string;
  proxyUrl?: string;
}

export function buildSdkRuntimeEnv(
  { apiKey, provider, baseUrl, proxyUrl }: RunConnection,
  { inputs }: Pick<RunServices, "inputs">,
  coreEnv: NodeJS.ProcessEnv = process.env,
): AgentRuntimeEnv {
  const isModelSetting = (name: string) => name.startsWith("ANTHROPIC_");
  const own: Record<string, string | undefined> = {
    ...Object.fromEntries(Object.entries(coreEnv).filter(([name]) => !isModelSetting(name))),
    API_TIMEOUT_MS: coreEnv.API_TIMEOUT_MS || "300000",
    ...AGENT_SWITCHES,
    ...PROVIDER_SWITCHES[provider],
    CLAUDE_CONFIG_DIR: getSdkConfigDir(),
    VELMORA_HOME: getAgentDataDir(),
    // The program's own Node.js, for scripts of skills. The "node" of a project may be another version, or missing.
    VELMORA_NODE: process.execPath,
    ...agentSdkAuthEnv(provider, apiKey, getVelmoraUserAgent()),
    ...(baseUrl &&
      baseUrl !== ANTHROPIC_PUBLIC_ENDPOINT && {
        ANTHROPIC_BASE_URL: normalizeAnthropicBaseUrlForSdk(baseUrl),
      }),
    ...(process.platform === "win32" && { CLAUDE_BASH_NO_LOGIN: "1" }),
  };
  // Sets all other model settings to empty, or the run would inherit those of the core's environment.
  for (const name of Object.keys(coreEnv)) if (isModelSetting(name)) own[name] ??= "";

  const { windowsShellPreference } = getSettings();
  const tools = inputs.buildAgentRuntimeEnv({ processEnv: own, proxyUrl, windowsShellPreference });
  if (process.platform === "win32") logShell(tools);
  return { ...tools, env: mergeRuntimeEnv(own, tools.env) };
}

/** The variables in which a program finds the credential, by provider. */
function agentSdkAuthEnv(provider: ModelProvider, apiKey: string, userAgent: string): Record<string, string> {
  const ANTHROPIC_CUSTOM_HEADERS = `User-Agent: ${userAgent}`;
  switch (provider) {
    case "kimi-coding":
    case "zhipu-coding":
    case "xiaomi-token-plan":
    case "qwen-token-plan":
      return { ANTHROPIC_AUTH_TOKEN: apiKey, ANTHROPIC_CUSTOM_HEADERS };
    case "zhipu-coding-team":
      return { ANTHROPIC_AUTH_TOKEN: extractZhipuCodingTeamApiToken(apiKey), ANTHROPIC_CUSTOM_HEADERS };
    case "minimax":
    case "qianfan-token-plan":
      return { ANTHROPIC_AUTH_TOKEN: apiKey };
    default:
      return { ANTHROPIC_API_KEY: apiKey };
  }
}

function logShell({ shellKind, shellPath, wslDistro }: AgentRuntimeEnv): void {
  if (shellKind === "wsl") console.log(`[Agent 编排] 配置 Shell 环境: WSL (${wslDistro ?? "默认发行版"})`);
  else if (shellKind === "git-bash") console.log(`[Agent 编排] 配置 Shell 环境: Git Bash (${shellPath})`);
  else console.warn("[Agent 编排] Windows 平台未检测到可用的 Shell 环境（Git Bash / WSL）");
}
