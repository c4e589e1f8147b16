// Fetch functions that send every request through one given proxy, whatever operation they are called in.
import type { Dispatcher } from "undici";
import { loadUndici } from "./load-undici.ts";
import { withProxyScheme } from "./proxy-address.ts";
import { forNodeFetch } from "./request-proxy.ts";

export interface ManagedFetch {
  fetch: typeof fetch;
  /** Never fails. */
  close(): Promise<void>;
}

/** One agent per address serves all functions for it, and stays for the life of the process. */
const sharedAgents = new Map<string, Dispatcher>();

/** Without an address, the global fetch as it is at the time of the request. */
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
    // The agent is given up either way.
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
