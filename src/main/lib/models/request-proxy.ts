// Sends the requests of one operation through a proxy, without affecting others. The agent loop uses the global fetch,
// which finds here the operation that it belongs to.
import { AsyncLocalStorage } from "node:async_hooks";
import type { EventEmitter } from "node:events";
import type { Dispatcher, Pool } from "undici";
import { loadUndici } from "./load-undici.ts";
import { agentOptionsFor } from "./proxy-address.ts";

export interface RequestProxyOptions {
  proxyUrl?: string;
  /** Hosts for which the proxy isn't used, separated by commas. If absent, the environment's list is used. */
  noProxy?: string;
  /** The longest time without data, before and during the answer. 0 means no limit. */
  httpIdleTimeoutMs?: number;
}

const DEFAULT_HTTP_IDLE_TIMEOUT_MS = 300_000;

/** Undefined if there is neither a proxy nor another limit than Node's own. The caller must close the dispatcher. */
export function createPiRequestProxyDispatcher(options: RequestProxyOptions): Dispatcher | undefined {
  const hasProxy = Boolean(options.proxyUrl?.trim());
  if (!hasProxy && options.httpIdleTimeoutMs !== 0) return undefined;
  const undici = loadUndici();
  if (!hasProxy) return forNodeFetch(new undici.Agent({ headersTimeout: 0, bodyTimeout: 0 }));
  const { uri, ...credentials } = agentOptionsFor(options.proxyUrl!);
  const idle = options.httpIdleTimeoutMs ?? DEFAULT_HTTP_IDLE_TIMEOUT_MS;
  const timeout = Number.isFinite(idle) && idle > 0 ? idle : 0;
  const limits = { headersTimeout: timeout, bodyTimeout: timeout, allowH2: false };
  const createClient = (origin: string | URL, settings: object) => {
    const client = new undici.Client(origin, { ...settings, ...limits });
    // The failure is reported by the request itself. This listener is needed because an "error" event that nobody hears
    // ends the process.
    (client as EventEmitter).on("error", () => {});
    return client;
  };
  const agent = new undici.EnvHttpProxyAgent({
    ...credentials,
    httpProxy: uri,
    httpsProxy: uri,
    noProxy: options.noProxy,
    ...limits,
    // Sets the limits again, because the agent doesn't apply them to unencrypted requests.
    factory: (origin, settings: Pool.Options) =>
      settings.connections === 1
        ? createClient(origin, settings)
        : new undici.Pool(origin, { ...settings, ...limits, factory: createClient }),
  });
  return forNodeFetch(agent);
}

/** Adapts the dispatcher, since Node's own fetch uses an older version of its interface. */
export function forNodeFetch(dispatcher: Dispatcher): Dispatcher {
  const { Dispatcher1Wrapper } = loadUndici();
  return new Dispatcher1Wrapper(dispatcher);
}

const boundDispatcher = new AsyncLocalStorage<Dispatcher | undefined>();
let isInstalled = false;

/** Replaces the global fetch, once. Requests outside of such operations aren't changed. */
export function installPiRequestProxyFetch(): void {
  if (isInstalled) return;
  isInstalled = true;
  const direct = globalThis.fetch;
  globalThis.fetch = (input, init) => {
    const dispatcher = boundDispatcher.getStore();
    return direct(input, dispatcher ? ({ dispatcher, ...init } as RequestInit) : init);
  };
}

/** All requests that the operation starts use the dispatcher, even later ones. */
export function runWithPiRequestProxy<T>(dispatcher: Dispatcher | undefined, operation: () => T): T {
  return boundDispatcher.run(dispatcher, operation);
}

export async function runWithManagedPiRequestProxy<T>(
  dispatcher: Dispatcher | undefined,
  operation: () => T | Promise<T>,
): Promise<T> {
  try {
    return await runWithPiRequestProxy(dispatcher, operation);
  } finally {
    await closePiRequestProxyDispatcher(dispatcher);
  }
}

export async function runWithPiRequestProxyScope<T>(
  options: RequestProxyOptions,
  operation: () => T | Promise<T>,
): Promise<T> {
  installPiRequestProxyFetch();
  return runWithManagedPiRequestProxy(createPiRequestProxyDispatcher(options), operation);
}

/** Waits until all answers have ended, so read or cancel every body first. */
export async function closePiRequestProxyDispatcher(dispatcher: Dispatcher | undefined): Promise<void> {
  try {
    await dispatcher?.close();
  } catch (error) {
    console.warn("[Pi SDK] 关闭请求级代理 dispatcher 失败:", error);
  }
}

export function readNoProxyEnvironment(env: NodeJS.ProcessEnv = process.env): string | undefined {
  return (env.no_proxy || env.NO_PROXY)?.trim() || undefined;
}
