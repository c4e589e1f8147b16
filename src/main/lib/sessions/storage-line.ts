// Converts a message to its line in the transcript. Lines have a maximum length; longer ones lose long texts and image
// data.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { headOf, tailOf } from "@velmora/shared/utils/cut-text.ts";

/** In UTF-16 units of the JSON text. */
const MAX_SDK_MESSAGE_LENGTH = 262_144;
const CUT_THRESHOLD = MAX_SDK_MESSAGE_LENGTH / 2;
const TRUNCATED_PREVIEW_LENGTH = 2_000;
/** How much of the end of a message's text is kept. People often write their question after a long text. */
const KEPT_END = 32_768;

/** Makes last changes to the text of a line, as when the folder's name is replaced in a copied session. */
type Finish = (text: string) => string;

export function serializeSDKMessageForStorage(message: SDKMessage, finish: Finish = (text) => text): string {
  const line = finish(JSON.stringify(message));
  if (line.length <= MAX_SDK_MESSAGE_LENGTH) return line;
  const cut = finish(JSON.stringify(sanitizeOversizedMessage(message, line.length)));
  if (cut.length > MAX_SDK_MESSAGE_LENGTH) {
    console.warn(`[Agent 会话] 消息截断后仍超限 (${inK(cut.length)}K chars)`);
  }
  return cut;
}

interface StoredBlock {
  type?: string;
  text?: unknown;
  content?: unknown;
}

function sanitizeOversizedMessage(message: SDKMessage, length: number): unknown {
  const note = `\n[内容已截断: 原始 ${inK(length)}K chars 超出存储限制]`;
  const shorten = (value: unknown) =>
    typeof value === "string" && value.length > CUT_THRESHOLD ? headOf(value, TRUNCATED_PREVIEW_LENGTH) + note : value;
  const cutMiddle = (text: unknown) =>
    typeof text === "string" && text.length > CUT_THRESHOLD
      ? `${headOf(text, CUT_THRESHOLD - KEPT_END)}${note}\n${tailOf(text, KEPT_END)}`
      : text;
  const cutBlock = (block: StoredBlock | null): unknown => {
    if (block?.type === "text") return { ...block, text: cutMiddle(block.text) };
    if (block?.type !== "tool_result") return block;
    return { ...block, content: Array.isArray(block.content) ? block.content.map(dropImage) : shorten(block.content) };
  };

  const copy: Record<string, unknown> = { ...message };
  const body = copy.message as { content?: unknown } | undefined;
  if (Array.isArray(body?.content)) copy.message = { ...body, content: body.content.map(cutBlock) };
  const error = copy.error as { message?: unknown } | undefined;
  if (typeof error === "object" && error) copy.error = { ...error, message: shorten(error.message) };
  return copy;
}

function dropImage(item: { type?: string; source?: { data?: string }; data?: string } | null): unknown {
  const data = item?.source?.data || item?.data;
  return item?.type === "image" && data ? { type: "image", _truncated: true, _originalLength: data.length } : item;
}

function inK(length: number): number {
  return Math.round(length / 1024);
}
