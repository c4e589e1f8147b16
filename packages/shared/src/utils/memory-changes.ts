// Tells the person what the agent has changed in the personal memory, since that holds for all later works.
import type { ContentBlock, SDKMessage } from "../types/agent-message.ts";

const CHANGES: Readonly<Record<string, string>> = {
  memory_write: "已存入个人记忆：",
  memory_update: "已更正个人记忆：",
  memory_delete: "已从个人记忆中删除：",
};

/** One line for each entry that these messages have changed. */
export function describeMemoryChanges(messages: readonly SDKMessage[]): string[] {
  const calls = new Map<string, string>();
  const lines = new Set<string>();
  for (const message of messages) {
    for (const block of blocksOf(message)) {
      if (block.type === "tool_use" && Object.hasOwn(CHANGES, block.name)) calls.set(block.id, CHANGES[block.name]!);
      const change = block.type === "tool_result" && calls.get(block.tool_use_id);
      if (!change || message.type !== "user") continue;
      const { entry, before } = (message.tool_use_result ?? {}) as { entry?: { content?: string }; before?: string };
      if (entry?.content) lines.add(change + entry.content + (before ? `（原来是：${before}）` : ""));
    }
  }
  return [...lines];
}

function blocksOf(message: SDKMessage): ContentBlock[] {
  const content = message.type === "assistant" || message.type === "user" ? message.message?.content : undefined;
  return Array.isArray(content) ? content : [];
}
