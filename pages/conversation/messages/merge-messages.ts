// Combines the stored messages with those of the current run. A live message replaces the stored one with the same id.
// Each message also gets its key here, so messages must not be frozen.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { useMemo } from "react";
import { type KeyedMessage, stableMessageKey } from "./row-keys.ts";

interface PlacedMessages {
  messages: SDKMessage[];
  /** The indexes of the messages, by their ids. */
  places: Map<string, number>;
}

const NOTHING: PlacedMessages = { messages: [], places: new Map() };

/** While a run is streamed, only its own messages are merged again. */
export function useMergedMessages(stored: SDKMessage[], live: SDKMessage[]): SDKMessage[] {
  const placed = useMemo(() => placeMessages(NOTHING, stored), [stored]);
  return useMemo(() => (live.length > 0 ? placeMessages(placed, live).messages : placed.messages), [placed, live]);
}

export function placeMessages(before: PlacedMessages, added: SDKMessage[]): PlacedMessages {
  const messages = [...before.messages];
  const places = new Map<string, number>();
  for (const message of added as KeyedMessage[]) {
    const key = stableMessageKey(message);
    if (message._velmoraStableKey !== key) message._velmoraStableKey = key;
    const place = message.uuid ? (places.get(key) ?? before.places.get(key)) : undefined;
    if (place !== undefined) messages[place] = message;
    else places.set(key, messages.push(message) - 1);
  }
  return { messages, places };
}
