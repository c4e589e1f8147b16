// Builds the preview of an assistant message that is still being written, from the pieces that a run streams. The core
// and the pages keep a preview each, made by this one rule.
import type { AssistantDelta, ContentBlock, SDKAssistantMessage } from "../types/agent-message.ts";

/** A new message with the pieces applied; the given one stays as it is. */
export function applyAssistantDeltasToPreview(
  message: SDKAssistantMessage,
  deltas: readonly AssistantDelta[],
): SDKAssistantMessage {
  if (deltas.length === 0) return message;
  const content = [...message.message.content];
  for (const delta of deltas) {
    // Older runs may send pieces without an index; they begin a block of their own.
    const index = "contentIndex" in delta ? delta.contentIndex : undefined;
    const block = blockAfter(delta, index === undefined ? undefined : content[index]);
    if (!block) continue;
    const position = index ?? content.length;
    while (content.length < position) content.push({ type: "text", text: "" });
    content[position] = block;
  }
  return { ...message, message: { ...message.message, content }, _partial: true };
}

/** What the piece makes of its block, or nothing when it changes none. */
function blockAfter(delta: AssistantDelta, previous: ContentBlock | undefined): ContentBlock | undefined {
  switch (delta.type) {
    case "text_start":
      return { type: "text", text: "" };
    case "text_delta":
      return { type: "text", text: (previous?.type === "text" ? previous.text : "") + delta.delta };
    case "text_end":
      return { type: "text", text: delta.content };
    case "thinking_start":
      return { type: "thinking", thinking: "" };
    case "thinking_delta":
      return { type: "thinking", thinking: (previous?.type === "thinking" ? previous.thinking : "") + delta.delta };
    case "thinking_end":
      return { type: "thinking", thinking: delta.content };
    case "toolcall_start":
    case "toolcall_delta":
    case "toolcall_end": {
      if (!delta.toolCall) return undefined;
      const { id, name, arguments: input } = delta.toolCall;
      return { type: "tool_use", id, name, input: input ?? (previous?.type === "tool_use" ? previous.input : {}) };
    }
    default:
      return undefined;
  }
}
