// What the sessions read from a run's assistant message that reports a failure.
import type { SDKAssistantMessage } from "@velmora/shared/types/agent-message.ts";

export function getPiAssistantErrorDetails(message: SDKAssistantMessage): {
  detailedMessage: string;
  originalError: string;
} {
  const text = message.error?.message.trim() || "Unknown error";
  return { detailedMessage: text, originalError: text };
}

export function hasPiAssistantTextContent(message: SDKAssistantMessage): boolean {
  return message.message.content.some((block) => block.type === "text" && block.text.trim() !== "");
}

export function stripPiAssistantError(message: SDKAssistantMessage): SDKAssistantMessage {
  const { error: _error, ...rest } = message;
  return rest;
}
