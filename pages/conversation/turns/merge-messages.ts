import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { type KeyedMessage, stableMessageKey } from "./row-keys.ts";

/**
 * The stored messages and those of the present run as one list. A live message takes the place of the stored one with the
 * same id. Each message gets its key here, which is why messages must never be frozen.
 */
export function mergeMessages(stored: SDKMessage[], live: SDKMessage[]): SDKMessage[] {
  const merged: SDKMessage[] = [];
  const places = new Map<string, number>();
  for (const message of [...stored, ...live] as KeyedMessage[]) {
    const key = stableMessageKey(message);
    if (message._velmoraStableKey !== key) message._velmoraStableKey = key;
    const place = message.uuid ? places.get(key) : undefined;
    if (place !== undefined) merged[place] = message;
    else places.set(key, merged.push(message) - 1);
  }
  return merged;
}
