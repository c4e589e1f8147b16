// Sends the model requests of one run through the run's own proxy, or directly.
import type { StreamFn } from "../../agent-loop/agent-loop.ts";
import type { AgentQuery } from "../../run/agent-adapter.ts";

type RouteQuery = Pick<AgentQuery, "proxyUrl" | "runtimeEnv" | "httpIdleTimeoutMs">;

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
  return [proxyUrl, ...inherited].map((url) => url?.trim()).find(Boolean);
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
