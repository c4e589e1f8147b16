// Rules of the chat bots that the core and the pages both need.
import type { FeishuSessionMirrorSettings } from "../types/settings.ts";

/** Removes the bot from settings in which the mirror is switched off. */
export function normalizeFeishuSessionMirrorSettings(
  stored: FeishuSessionMirrorSettings | undefined,
): FeishuSessionMirrorSettings {
  return stored?.mode === "stream" ? { mode: "stream", botId: stored.botId } : { mode: "off" };
}

/** Feishu's events say "unknown" for a sender without an id. */
export function normalizeOpenId(openId: unknown): string | undefined {
  const id = typeof openId === "string" ? openId.trim() : "";
  return id && id !== "unknown" ? id : undefined;
}

/** The ids in a text of the person's. None contains one of these signs. */
export const splitSenderIds = (text: string): string[] => text.split(/[\s,，、]+/).filter(Boolean);

const END_OF_PRELUDE = "\n-->\n\n<bridge_context>\nchat_id: ";
const FILES_BLOCK = /^<attached_files>\n[\s\S]*?\n<\/attached_files>$/m;
const USER_BLOCK = /(\n<user_message>\n)([\s\S]*)\n<\/user_message>/;

/**
 * A message from Feishu reaches the agent wrapped in instructions and context. This gives what its sender has sent: the
 * attached files and the text. Any other message stays as it is.
 */
export function unwrapBotMessage(message: string): string {
  const parts = splitBotMessage(message);
  if (!parts) return message;
  const files = FILES_BLOCK.exec(parts.before.slice(parts.before.indexOf(END_OF_PRELUDE)))?.[0];
  return files ? `${files}\n\n${parts.text}` : parts.text;
}

/** The sender's text, and what stands around it. */
export function splitBotMessage(message: string): { before: string; text: string; after: string } | undefined {
  const prelude = message.indexOf(END_OF_PRELUDE);
  const block = prelude < 0 ? null : USER_BLOCK.exec(message.slice(prelude));
  if (!block) return undefined;
  const [, opening = "", text = ""] = block;
  const start = prelude + block.index + opening.length;
  return { before: message.slice(0, start), text, after: message.slice(start + text.length) };
}
