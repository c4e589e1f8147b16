// Keys that identify messages and rows across renderings. If a message has no id, its key belongs to the object.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { AgentTurn } from "./agent-turn.ts";

/** The list stores the key on the message, so that it stays the same when the message changes its position. */
export type KeyedMessage = SDKMessage & { _velmoraStableKey?: string };

let messageCount = 0;
let itemCount = 0;
const messageKeys = new WeakMap<SDKMessage, string>();
const itemKeys = new WeakMap<SDKMessage, string>();

export function stableMessageKey(message: SDKMessage): string {
  if (typeof message.uuid === "string" && message.uuid) return `${message.type}:uuid:${message.uuid}`;
  return remember(messageKeys, message, () => [...describe(message), ++messageCount].join(":"));
}

function describe(message: SDKMessage): string[] {
  const field = (name: string) => {
    const value = (message as unknown as Record<string, unknown>)[name];
    return typeof value === "string" ? value : "";
  };
  const session = field("session_id");
  if (message.type === "result") {
    return ["result", session, field("subtype"), field("terminal_reason"), field("result")];
  }
  if (message.type === "system") {
    return ["system", session, field("subtype"), field("task_id"), field("tool_use_id"), canonicalText(message)];
  }
  const said = "message" in message ? (message.message as { content?: unknown }).content : message;
  return [message.type, session, field("parent_tool_use_id"), canonicalText(said)];
}

/** Returns the same text for values that only differ in the order of their fields. */
function canonicalText(value: unknown): string {
  if (Array.isArray(value)) return `[${value.map(canonicalText).join(",")}]`;
  if (typeof value === "object" && value !== null) {
    const fields = Object.entries(value).sort(([a], [b]) => (a < b ? -1 : 1));
    return `{${fields.map(([name, field]) => `${JSON.stringify(name)}:${canonicalText(field)}`).join(",")}}`;
  }
  return JSON.stringify(value) ?? String(value);
}

export function getMessageKey(item: AgentTurn): string {
  switch (item.type) {
    case "user":
      return keyOfRow(item.message, "user");
    case "system": {
      const { identityMessage } = item;
      return remember(itemKeys, identityMessage, () => `system-${identityMessage.subtype || "unknown"}-${++itemCount}`);
    }
    case "assistant-turn": {
      const first = item.assistantMessages[0];
      return first ? keyOfRow(first, "turn") : `turn-empty-${++itemCount}`;
    }
  }
}

function keyOfRow(message: KeyedMessage, kind: string): string {
  return message.uuid || message._velmoraStableKey || remember(itemKeys, message, () => `${kind}-${++itemCount}`);
}

function remember(keys: WeakMap<SDKMessage, string>, message: SDKMessage, make: () => string): string {
  const key = keys.get(message) ?? make();
  keys.set(message, key);
  return key;
}
