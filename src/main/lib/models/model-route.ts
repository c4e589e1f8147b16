// Sends direct requests to a model through the person's proxy, if there is one.
import { isUsableProxy } from "./proxy-address.ts";
import { getEffectiveProxyUrl } from "./proxy-settings.ts";
import { type RequestProxyOptions, runWithPiRequestProxyScope } from "./request-proxy.ts";

export interface TitleConnectionSettings {
  proxyUrl?: string;
  noProxy?: string;
  /** The kind of transport that works through a proxy. */
  transport: "sse" | "auto";
}

/** Requests of the operation use the person's proxy, except for hosts in the no-proxy list. */
export async function runWithModelRoute<Result>(
  operation: () => Promise<Result>,
  limits: Pick<RequestProxyOptions, "httpIdleTimeoutMs"> = {},
): Promise<Result> {
  const route = resolveCodexTitleConnectionSettings(await getEffectiveProxyUrl());
  return runWithPiRequestProxyScope({ ...route, ...limits }, operation);
}

/** Without `proxyUrl`, the proxy in the environment is used. */
export function resolveCodexTitleConnectionSettings(
  proxyUrl: string | undefined,
  env: NodeJS.ProcessEnv = process.env,
): TitleConnectionSettings {
  const read = (name: string) => {
    const other = Object.keys(env).find((key) => key.toLowerCase() === name.toLowerCase() && env[key]?.trim());
    return env[name]?.trim() || (other && env[other]?.trim()) || undefined;
  };
  const proxy = proxyUrl?.trim() || ["HTTPS_PROXY", "HTTP_PROXY", "ALL_PROXY"].map(read).find(isUsableProxy);
  const noProxy = read("NO_PROXY");
  return {
    ...(proxy && { proxyUrl: proxy }),
    ...(noProxy && { noProxy }),
    transport: proxy ? "sse" : "auto",
  };
}
