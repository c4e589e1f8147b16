// The store that the agent loop gets for credentials, so that it neither reads nor writes any of its own on disk.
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
