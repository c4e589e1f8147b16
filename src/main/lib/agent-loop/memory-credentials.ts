// Keeps the agent loop's credentials in memory, so that it doesn't read or write any on the disk.
import type { Credential, CredentialStore } from "./agent-loop.ts";

export function createMemoryCredentials(initial: Record<string, Credential> = {}): CredentialStore {
  const held = new Map(Object.entries(initial));
  return {
    read: async (provider) => held.get(provider),
    list: async () => [...held].map(([providerId, { type }]) => ({ providerId, type })),
    modify: async (provider, change) => {
      const next = await change(held.get(provider));
      if (next !== undefined) held.set(provider, next);
      return held.get(provider);
    },
    delete: async (provider) => void held.delete(provider),
  };
}
