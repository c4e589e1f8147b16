// Messages that wait in the composer's queue: what is sent of them, and their order.
import type { QueuedMessage } from "../../rules/queued-message.ts";
import { extractMentionTokens, type MentionTokens } from "./mention-tokens.ts";

export interface QueuedMessageTexts {
  /** As the transcript keeps it and the list shows it. */
  rawText: string;
  /** As the model gets it. */
  sdkText: string;
  mentions: MentionTokens;
}

export function buildQueuedMessageTexts(message: QueuedMessage, quoteText = ""): QueuedMessageTexts {
  const text = message.text.trim();
  const mentions = extractMentionTokens(text);
  const blocks = [message.fileReferenceBlock, quoteText].map((block) => block?.trim()).filter(Boolean);
  const withBlocks = (said: string) => [...blocks, said].join("\n\n").trim();
  return { rawText: withBlocks(text), sdkText: withBlocks(mentions.cleanedText), mentions };
}

export function reorderQueuedMessages(
  messages: QueuedMessage[],
  sourceId: string,
  targetId: string,
  placement: "before" | "after",
): QueuedMessage[] {
  const moved = messages.find(({ id }) => id === sourceId);
  const others = messages.filter((message) => message !== moved);
  const target = others.findIndex(({ id }) => id === targetId);
  if (!moved || target < 0) return messages;
  return others.toSpliced(placement === "after" ? target + 1 : target, 0, moved);
}

export function withoutQueuedMessage(messages: QueuedMessage[], id: string): QueuedMessage[] {
  const left = messages.filter((message) => message.id !== id);
  return left.length < messages.length ? left : messages;
}
