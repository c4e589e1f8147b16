// Messages that are loaded again are new objects, even if their content is the same. Components compare messages by
// identity, so the known objects are kept.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";

/** Replaces each loaded message that hasn't changed by its known object. */
export function keepKnownMessages(loaded: SDKMessage[], known: SDKMessage[]): SDKMessage[] {
  if (known.length === 0) return loaded;
  const byId = new Map(known.flatMap((message) => (message.uuid ? [[message.uuid, message]] : [])));
  return loaded.map((message, index) => {
    const candidate = message.uuid ? byId.get(message.uuid) : known[index];
    return candidate && isUnchanged(candidate, message) ? candidate : message;
  });
}

/** Ignores the key that the page has added to the known message. */
function isUnchanged(known: SDKMessage, loaded: SDKMessage): boolean {
  const { _velmoraStableKey: _own, ...message } = known as SDKMessage & { _velmoraStableKey?: string };
  return sameValue(message, loaded);
}

function sameValue(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true;
  if (typeof a !== "object" || typeof b !== "object" || a === null || b === null) return false;
  if (Array.isArray(a) !== Array.isArray(b)) return false;
  const keys = Object.keys(a);
  return (
    keys.length === Object.keys(b).length &&
    keys.every((key) => key in b && sameValue(a[key as keyof object], b[key as keyof object]))
  );
}
