// Creates fetch functions that always use a certain proxy, wherever they are called.
import type { Dispatcher } from "undici";
import { loadUndici } from "./load-undici.ts";
import { withLimits } from "./network.ts";
import { agentOptionsFor } from "./proxy-address.ts";
import { forNodeFetch } from "./request-proxy.ts";

export interface ManagedFetch {
  fetch: typeof fetch;
  /** Never fails. */
  close(): Promise<void>;
}

/** One agent for each address, shared by all functions and kept until the program ends. */
const sharedAgents = new Map<string, Dispatcher>();

/** Without an address, returns a function that uses the global fetch of that moment. */
export function getFetchFn(proxyUrl?: string): typeof fetch {
  const address = proxyUrl?.trim();
  if (!address) return (input, init) => fetch(input, init);
  const agent = sharedAgents.get(address) ?? createAgent(address);
  sharedAgents.set(address, agent);
  return fetchThrough(agent);
}

/** `isOftenQuiet` is for streams that may carry no data for long. Others end after five minutes without any. */
export function createManagedProxyFetch(proxyUrl?: string, { isOftenQuiet = false } = {}): ManagedFetch {
  const address = proxyUrl?.trim();
  const limits = isOftenQuiet ? withLimits({ bodyTimeout: 0 }) : {};
  if (!address) return { fetch: (input, init) => fetch(input, { ...init, ...limits }), close: async () => {} };
  const agent = createAgent(address, isOftenQuiet);
  return {
    fetch: fetchThrough(agent),
    // A failure doesn't matter, since the agent isn't used any more.
    close: () => agent.close().catch(() => {}),
  };
}

function createAgent(address: string, isOftenQuiet = false): Dispatcher {
  const agent = new (loadUndici().ProxyAgent)(agentOptionsFor(address));
  if (!isOftenQuiet) return forNodeFetch(agent);
  return forNodeFetch(
    agent.compose((dispatch) => (options, handler) => dispatch({ ...options, bodyTimeout: 0 }, handler)),
  );
}

function fetchThrough(dispatcher: Dispatcher): typeof fetch {
  return (input, init) => fetch(input, { ...init, dispatcher } as RequestInit);
}
