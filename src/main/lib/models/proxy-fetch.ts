// Creates fetch functions that always use a certain proxy, wherever they are called.
import type { Dispatcher } from "undici";
import { loadUndici } from "./load-undici.ts";
import { withProxyScheme } from "./proxy-address.ts";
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

export function createManagedProxyFetch(proxyUrl?: string): ManagedFetch {
  const address = proxyUrl?.trim();
  if (!address) return { fetch: getFetchFn(), close: async () => {} };
  const agent = createAgent(address);
  return {
    fetch: fetchThrough(agent),
    // A failure doesn't matter, since the agent isn't used any more.
    close: () => agent.close().catch(() => {}),
  };
}

function createAgent(address: string): Dispatcher {
  const { ProxyAgent } = loadUndici();
  return forNodeFetch(new ProxyAgent({ uri: withProxyScheme(address) }));
}

function fetchThrough(dispatcher: Dispatcher): typeof fetch {
  return (input, init) => fetch(input, { ...init, dispatcher } as RequestInit);
}
