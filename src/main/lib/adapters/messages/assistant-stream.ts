// The reply of the model while it is being written: its fragments, and the one uuid under which they and the finished
// message are known.
import { randomUUID } from "node:crypto";
import type { AssistantDelta, AssistantDeltaToolCall } from "@velmora/shared/types/agent-message.ts";
import type { AssistantMessageEvent } from "../../agent-loop/agent-loop.ts";
import { displayToolName } from "./tool-display.ts";

/** Undefined for events that show nothing. */
export function serializePiAssistantDelta(event: AssistantMessageEvent): AssistantDelta | undefined {
  switch (event.type) {
    case "start":
      return { type: "start" };
    case "text_start":
    case "thinking_start":
      return { type: event.type, contentIndex: event.contentIndex };
    case "text_delta":
    case "thinking_delta":
      return { type: event.type, contentIndex: event.contentIndex, delta: event.delta };
    case "text_end":
    case "thinking_end":
      return { type: event.type, contentIndex: event.contentIndex, content: event.content };
    case "toolcall_start":
      return { type: event.type, contentIndex: event.contentIndex, ...toolCallDeltaFromPartial(event) };
    case "toolcall_delta":
      return {
        type: event.type,
        contentIndex: event.contentIndex,
        delta: event.delta,
        ...toolCallDeltaFromPartial(event),
      };
    case "toolcall_end": {
      const { id, name, arguments: input } = event.toolCall;
      const toolCall = { id, name: displayToolName(name, input), arguments: input };
      return { type: event.type, contentIndex: event.contentIndex, toolCall };
    }
    default:
      return undefined;
  }
}

/** The tool call that the fragment belongs to, as far as the message written so far holds one. */
export function toolCallDeltaFromPartial(
  event: Extract<AssistantMessageEvent, { type: "toolcall_start" | "toolcall_delta" }>,
): { toolCall?: AssistantDeltaToolCall } {
  const block = event.partial?.content[event.contentIndex];
  if (block?.type !== "toolCall") return {};
  const toolCall = { id: block.id, name: displayToolName(block.name) };
  return { toolCall: event.type === "toolcall_start" ? { ...toolCall, arguments: {} } : toolCall };
}

export interface AssistantUuidTracker {
  /** The uuid of the message being written. An attempt that is repeated goes on under the same one. */
  get(): string;
  reset(): void;
}

export function createPiAssistantUuidTracker(createUuid: () => string = randomUUID): AssistantUuidTracker {
  let current: string | undefined;
  return {
    get() {
      current ??= createUuid();
      if (!current) throw new Error("Pi assistant message uuid 初始化失败");
      return current;
    },
    reset() {
      current = undefined;
    },
  };
}
