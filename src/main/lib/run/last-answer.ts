// What an agent has said in its run, as another agent reads it. Lengths count UTF-16 code units.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { cutText } from "@velmora/shared/utils/cut-text.ts";

const ANSWER_LENGTH = 50_000;

/** What a person or an agent has said in a message; empty for every other kind. */
export function spokenText(message: SDKMessage): string {
  if (message.type !== "user" && message.type !== "assistant") return "";
  return contentTexts(message.message.content).join("\n").trim();
}

/** The text of the agent's last message that has any. */
export function findLastAnswer(newestFirst: Iterable<SDKMessage>): string | undefined {
  for (const message of newestFirst) {
    const text = message.type === "assistant" && spokenText(message);
    if (text) return truncateText(text, ANSWER_LENGTH);
  }
  return undefined;
}

export function truncateText(text: string, limit: number): string {
  return cutText(text, limit, `\n\n[内容过长，已截断 ${text.length - limit} 字符]`);
}
