// Reads the stream of a run in tests.
import type { ContentBlock, SDKMessage } from "@velmora/shared/types/agent-message.ts";

export interface ReadRun {
  /** Without streamed pieces and progress messages. */
  messages: SDKMessage[];
  /** The error of the stream, if it failed. */
  error?: Error & { code?: string };
}

/** Reads the stream to the end. `onMessage` is called with each message when it arrives. */
export async function readRun(
  stream: AsyncIterable<SDKMessage>,
  onMessage?: (message: SDKMessage) => void,
): Promise<ReadRun> {
  const messages: SDKMessage[] = [];
  try {
    for await (const message of stream) {
      onMessage?.(message);
      if (message.type !== "assistant_delta" && message.type !== "tool_progress") messages.push(message);
    }
    return { messages };
  } catch (error) {
    return { messages, error: error as Error };
  }
}

/** Returns one short line for each message: texts, tool calls and results, notices and the end. */
export function outline({ messages, error }: ReadRun): string[] {
  const lines = messages.flatMap((message) => {
    if (message.type === "system") return [message.subtype];
    if (message.type === "result") return [`result ${message.subtype} ${message.terminal_reason}`];
    if (message.type !== "assistant" && message.type !== "user") return [];
    const { content } = message.message;
    const blocks = typeof content === "string" ? [content] : content.map(outlineBlock);
    const failed = message.type === "assistant" && message.error ? [`failed: ${message.error.message}`] : [];
    return [...blocks, ...failed];
  });
  return error ? [...lines, `error ${error.message}`] : lines;
}

function outlineBlock(block: ContentBlock): string {
  if (block.type === "text") return block.text;
  if (block.type === "tool_use") return `-> ${block.name}`;
  if (block.type !== "tool_result") return block.type;
  return `${block.is_error ? "x-" : "<-"} ${textOf(block.content).trim()}`;
}

export function textOf(content: string | ContentBlock[]): string {
  if (typeof content === "string") return content;
  return content.map((block) => (block.type === "text" ? block.text : "")).join("");
}
