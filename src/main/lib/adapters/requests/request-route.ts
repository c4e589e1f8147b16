// Sends the model requests of one run through the run's own proxy, or directly.
import { isLoopback } from "@velmora/shared/utils/service-address.ts";
import type { StreamFn } from "../../agent-loop/agent-loop.ts";
import { isUsableProxy } from "../../models/proxy-address.ts";
import type { AgentQuery } from "../../run/agent-adapter.ts";

type RouteQuery = Pick<AgentQuery, "proxyUrl" | "runtimeEnv" | "httpIdleTimeoutMs" | "baseUrl">;

export interface RequestRoute {
  layer(inner: StreamFn): StreamFn;
  fetch: typeof fetch;
  close(): Promise<void>;
}

/**
 * Undefined when the run has no proxy, and its model answers soon: its requests then go out as they are, and nothing has
 * to be loaded for them.
 */
export async function createRequestRoute(query: RouteQuery): Promise<RequestRoute | undefined> {
  // Mostly the gateway is on this computer, and nothing has to find its way.
  if (query.baseUrl && !isLoopback(new URL(query.baseUrl))) {
    const { installNetwork } = await import("../../models/network.ts");
    installNetwork();
  }
  const proxyUrl = resolvePiHttpProxy(query);
  if (!proxyUrl && query.httpIdleTimeoutMs !== 0) return undefined;
  const proxy = await import("../../models/request-proxy.ts");
  proxy.installPiRequestProxyFetch();
  const dispatcher = proxy.createPiRequestProxyDispatcher({
    proxyUrl,
    noProxy: getCaseInsensitiveRuntimeEnvValue(query.runtimeEnv?.env, "NO_PROXY"),
    httpIdleTimeoutMs: query.httpIdleTimeoutMs,
  });
  return {
    layer: (inner) => (model, context, options) =>
      proxy.runWithPiRequestProxy(dispatcher, () => inner(model, context, options)),
    fetch: (...request) => proxy.runWithPiRequestProxy(dispatcher, () => fetch(...request)),
    close: () => proxy.closePiRequestProxyDispatcher(dispatcher),
  };
}

/** The run's own proxy, else the one that its tools use. */
export function resolvePiHttpProxy({ proxyUrl, runtimeEnv }: RouteQuery): string | undefined {
  const inherited = ["HTTPS_PROXY", "HTTP_PROXY", "ALL_PROXY"].map((name) =>
    getCaseInsensitiveRuntimeEnvValue(runtimeEnv?.env, name),
  );
  return proxyUrl?.trim() || inherited.find(isUsableProxy)?.trim();
}

/** An empty value counts as none. */
export function getCaseInsensitiveRuntimeEnvValue(
  env: Record<string, string> | undefined,
  name: string,
): string | undefined {
  if (env?.[name]) return env[name];
  const other = Object.keys(env ?? {}).find((key) => key.toUpperCase() === name.toUpperCase());
  return (other && env?.[other]) || undefined;
}
