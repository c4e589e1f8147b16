// Routes the requests of one operation through a proxy, and those of no other. The agent loop sends everything through the
// global fetch, which looks up here which operation it works for.
import { AsyncLocalStorage } from "node:async_hooks";
import type { EventEmitter } from "node:events";
import type { Dispatcher, Pool } from "undici";
import { loadUndici } from "./load-undici.ts";
import { withProxyScheme } from "./proxy-address.ts";

export interface RequestProxyOptions {
  proxyUrl?: string;
  /** Hosts that are asked directly, between commas. Absent: as the process's environment says. */
  noProxy?: string;
  /** The longest silence before the answer and within it. 0 allows any. */
  httpIdleTimeoutMs?: number;
}

const DEFAULT_HTTP_IDLE_TIMEOUT_MS = 300_000;

/** None when there is no proxy. Whoever creates a dispatcher closes it. */
export function createPiRequestProxyDispatcher(options: RequestProxyOptions): Dispatcher | undefined {
  if (!options.proxyUrl?.trim()) return undefined;
  const undici = loadUndici();
  const proxyUrl = withProxyScheme(options.proxyUrl);
  const idle = options.httpIdleTimeoutMs ?? DEFAULT_HTTP_IDLE_TIMEOUT_MS;
  const timeout = Number.isFinite(idle) && idle > 0 ? idle : 0;
  const limits = { headersTimeout: timeout, bodyTimeout: timeout, allowH2: false };
  const createClient = (origin: string | URL, settings: object) => {
    const client = new undici.Client(origin, { ...settings, ...limits });
    // The request itself tells of its failure. Told once more as an event that nobody hears, it would end the process.
    (client as EventEmitter).on("error", () => {});
    return client;
  };
  const agent = new undici.EnvHttpProxyAgent({
    httpProxy: proxyUrl,
    httpsProxy: proxyUrl,
    noProxy: options.noProxy,
    ...limits,
    // The agent forgets the limits for plain requests, which it forwards without a tunnel.
    factory: (origin, settings: Pool.Options) =>
      settings.connections === 1
        ? createClient(origin, settings)
        : new undici.Pool(origin, { ...settings, ...limits, factory: createClient }),
  });
  return forNodeFetch(agent);
}

/** Node's own fetch speaks an older version of the dispatcher's interface. */
export function forNodeFetch(dispatcher: Dispatcher): Dispatcher {
  const { Dispatcher1Wrapper } = loadUndici();
  return new Dispatcher1Wrapper(dispatcher);
}

const boundDispatcher = new AsyncLocalStorage<Dispatcher | undefined>();
let isInstalled = false;

/** Replaces the global fetch, once per process. Requests outside any bound operation go their usual way. */
export function installPiRequestProxyFetch(): void {
  if (isInstalled) return;
  isInstalled = true;
  const direct = globalThis.fetch;
  globalThis.fetch = (input, init) => {
    const dispatcher = boundDispatcher.getStore();
    return direct(input, dispatcher ? ({ dispatcher, ...init } as RequestInit) : init);
  };
}

/** Every request that the operation starts, at once or later, goes through the dispatcher. */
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

/** Waits for answers that are still open: read or cancel every body first. */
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
