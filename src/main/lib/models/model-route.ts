// The way that direct requests to a model take: through the person's proxy, where there is one.
import { getEffectiveProxyUrl } from "./proxy-settings.ts";
import { runWithPiRequestProxyScope } from "./request-proxy.ts";

export interface TitleConnectionSettings {
  proxyUrl?: string;
  noProxy?: string;
  /** What a proxy lets through. */
  transport: "sse" | "auto";
}

/** What the operation fetches goes through the user's proxy, except to the hosts of the no-proxy list. */
export async function runWithModelRoute<Result>(operation: () => Promise<Result>): Promise<Result> {
  return runWithPiRequestProxyScope(resolveCodexTitleConnectionSettings(await getEffectiveProxyUrl()), operation);
}

/** Without a proxy of its own, the environment's counts. */
export function resolveCodexTitleConnectionSettings(
  proxyUrl: string | undefined,
  env: NodeJS.ProcessEnv = process.env,
): TitleConnectionSettings {
  const read = (name: string) => {
    const other = Object.keys(env).find((key) => key.toLowerCase() === name.toLowerCase() && env[key]?.trim());
    return env[name]?.trim() || (other && env[other]?.trim()) || undefined;
  };
  const proxy = proxyUrl?.trim() || read("HTTPS_PROXY") || read("HTTP_PROXY") || read("ALL_PROXY");
  const noProxy = read("NO_PROXY");
  return {
    ...(proxy && { proxyUrl: proxy }),
    ...(noProxy && { noProxy }),
    transport: proxy ? "sse" : "auto",
  };
}
