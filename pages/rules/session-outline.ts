// A summary of a session with one line for each message and status, for the preview beside the session list.

import type { ContentBlock, SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { ConversationMessage } from "@velmora/shared/types/chat.ts";
import { unwrapBotMessage } from "@velmora/shared/utils/bot-rules.ts";
import { type CompactStatus, getSDKCompactStatus } from "@velmora/shared/utils/compact-status.ts";
import { headOf } from "@velmora/shared/utils/cut-text.ts";
import { nameMentions } from "@velmora/shared/utils/mention-tokens.ts";
import { withoutMarks } from "@velmora/shared/utils/user-message.ts";

export interface SessionOutlineItem {
  id: string;
  role: "user" | "assistant" | "status";
  preview: string;
  avatar?: string;
  model?: string;
}

const PREVIEW_LENGTH = 220;

export const COMPACTION_TEXTS: Record<CompactStatus, string> = {
  success: "上下文已压缩",
  noop: "当前上下文无需压缩",
  compacting: "正在压缩上下文...",
  failed: "上下文压缩失败",
};

export function buildAgentMiniMapItems(messages: SDKMessage[], avatar: string): SessionOutlineItem[] {
  const items: SessionOutlineItem[] = [];
  for (const message of messages) {
    if (message.type === "system") {
      const status = getSDKCompactStatus(message);
      const preview = status
        ? COMPACTION_TEXTS[status]
        : message.subtype === "permission_denied" && "权限检查已拒绝操作";
      if (preview) items.push({ id: `${message.subtype || "system"}-${items.length}`, role: "status", preview });
      continue;
    }
    if (message.type !== "user" && message.type !== "assistant") continue;
    const preview = previewOf(message.message.content);
    if (!preview) continue;
    const id = message.uuid ?? `${message.type}-${items.length}`;
    if (message.type === "user") items.push({ id, role: "user", preview, avatar });
    else items.push({ id, role: "assistant", preview, model: message._channelModelId ?? message.message.model });
  }
  return items;
}

export function chatMessagesToOutline(messages: readonly ConversationMessage[], avatar: string): SessionOutlineItem[] {
  return messages.flatMap(({ id, role, content, model }): SessionOutlineItem[] => {
    const preview = headOf(stripContextBlocks(content), PREVIEW_LENGTH);
    if (!preview) return [];
    return [
      role === "user"
        ? { id, role, preview, avatar }
        : { id, role: role === "assistant" ? role : "status", preview, model },
    ];
  });
}

function previewOf(content: unknown): string {
  if (!Array.isArray(content)) return "";
  const said = content.map(describeContentBlock).filter(Boolean).join(" ");
  return headOf(nameMentions(stripContextBlocks(said)), PREVIEW_LENGTH);
}

export function describeContentBlock(block: ContentBlock): string {
  switch (block.type) {
    case "text":
      return block.text;
    case "thinking":
      return block.thinking;
    case "tool_use":
      return typeof block.name === "string" ? `调用工具 ${block.name || "tool"}` : "";
    case "tool_result":
      return block.is_error ? "工具结果出错" : "工具返回结果";
    default:
      return "";
  }
}

/** Removes what the composer has added for the model, because the person didn't write it. */
export function stripContextBlocks(text: string): string {
  return withoutMarks(unwrapBotMessage(text))
    .replaceAll("\r\n", "\n")
    .replace(/<attached_files>[\s\S]*?<\/attached_files>\n*/g, "")
    .replace(/<quoted_file[\s\S]*?<\/quoted_file>\n*/g, "")
    .replace(/<quoted_context[\s\S]*?<\/quoted_context>\n*/g, "")
    .replace(/\n{3,}/g, "\n\n")
    .trim();
}

// The size and position of the floating panel.

export const OUTLINE_WIDTH = 318;
export const OUTLINE_ITEMS = 80;
const GAP_TO_ROW = 16;
const WINDOW_MARGIN = 8;
const HEIGHTS = { loading: 260, smallest: 132, largest: 420, head: 54, item: 42, itemsInView: 8, floor: 120 };

export function getOutlinePreviewHeight(state: { loading: boolean; error: boolean; itemCount: number }): number {
  if (state.loading) return HEIGHTS.loading;
  if (state.error || state.itemCount === 0) return HEIGHTS.smallest;
  const wanted = HEIGHTS.head + HEIGHTS.item * Math.min(state.itemCount, HEIGHTS.itemsInView);
  return Math.min(HEIGHTS.largest, Math.max(HEIGHTS.smallest, wanted));
}

interface Box {
  left: number;
  right: number;
  top: number;
  height: number;
}

/** To the right of the row, or to the left if there is too little space, and always inside the window. */
export function placeOutlinePreview(row: Box, wantedHeight: number, window: { width: number; height: number }) {
  const height = Math.min(wantedHeight, Math.max(HEIGHTS.floor, window.height - 2 * WINDOW_MARGIN));
  const right = row.right + GAP_TO_ROW;
  const fits = right + OUTLINE_WIDTH <= window.width - WINDOW_MARGIN;
  const left = fits ? right : row.left - OUTLINE_WIDTH - GAP_TO_ROW;
  const lowest = Math.max(WINDOW_MARGIN, window.height - height - WINDOW_MARGIN);
  const centred = row.top + row.height / 2 - height / 2;
  return { height, left: Math.max(WINDOW_MARGIN, left), top: Math.min(lowest, Math.max(WINDOW_MARGIN, centred)) };
}
