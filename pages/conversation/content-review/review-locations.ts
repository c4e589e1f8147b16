// Finds the words of a content review in the draft or in the conversation. The core identifies each text by its hash,
// so that it doesn't have to send the texts.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { type ContentPolicy, type ContentReviewHit, scanContent } from "@velmora/shared/utils/content-scan.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { baseName } from "../../rules/paths.ts";

export interface ReviewLocation {
  label: string;
  /** The whole text that contains the word. */
  text: string;
  start: number;
  end: number;
  /** Whether the word is in the draft. */
  isInput?: boolean;
  messageId?: string;
  /** The file that the tool call read or wrote. */
  filePath?: string;
}

/** In a refused request, each hit also contains the hash of its text. */
export interface ReviewHit extends ContentReviewHit {
  valueHash?: string;
}

const MAX_LOCATIONS = 20;

export function findDraftLocations(draft: string, policy: ContentPolicy): ReviewLocation[] {
  return scanContent(draft, policy).hits.map(({ start, end }) => ({
    label: "本次输入",
    text: draft,
    start,
    end,
    isInput: true,
  }));
}

export async function findHistoryLocations(hits: ReviewHit[], messages: SDKMessage[]): Promise<ReviewLocation[]> {
  const wanted = new Set(hits.map(({ valueHash }) => valueHash));
  const paths = collectCallPaths(messages);
  const locations: ReviewLocation[] = [];
  for (const place of messages.flatMap((message) => listTexts(message, paths))) {
    const hash = await hashText(place.text);
    if (!wanted.has(hash)) continue;
    for (const { valueHash, start, end } of hits) if (valueHash === hash) locations.push({ ...place, start, end });
    if (locations.length >= MAX_LOCATIONS) break;
  }
  return locations.slice(0, MAX_LOCATIONS);
}

async function hashText(text: string): Promise<string> {
  const digest = await crypto.subtle.digest("SHA-256", new TextEncoder().encode(text));
  return [...new Uint8Array(digest)].map((byte) => byte.toString(16).padStart(2, "0")).join("");
}

const contentOf = (message: SDKMessage): unknown =>
  "message" in message && isRecord(message.message) ? message.message.content : undefined;

/** Maps the ids of tool calls to the paths of their files. */
function collectCallPaths(messages: SDKMessage[]): Map<string, string> {
  const paths = new Map<string, string>();
  for (const content of messages.map(contentOf)) {
    for (const block of Array.isArray(content) ? content.filter(isRecord) : []) {
      const path = isRecord(block.input) ? (block.input.path ?? block.input.file_path) : undefined;
      if (block.type === "tool_use" && typeof block.id === "string" && typeof path === "string") {
        paths.set(block.id, path);
      }
    }
  }
  return paths;
}

type Place = Pick<ReviewLocation, "label" | "text" | "messageId" | "filePath">;

function listTexts(message: SDKMessage, paths: Map<string, string>): Place[] {
  if (message.type === "assistant" && message.error) return [];
  const places: Place[] = [];
  const visit = (value: unknown, label: string, filePath?: string): void => {
    if (typeof value === "string") places.push({ label, text: value, messageId: message.uuid, filePath });
    else if (Array.isArray(value)) for (const item of value) visit(item, label, filePath);
    else if (isRecord(value)) {
      const inner = describeBlock(value, paths) ?? { label, filePath };
      for (const [name, field] of Object.entries(value)) {
        if (!isOpaque(value, name)) visit(field, inner.label, inner.filePath);
      }
    }
  };
  visit(contentOf(message), message.type === "user" ? "历史消息 / 工具结果" : "历史助手消息");
  return places;
}

function describeBlock(block: Record<string, unknown>, paths: Map<string, string>) {
  if (block.type !== "tool_result" && block.type !== "tool_use") return undefined;
  const label = block.type === "tool_result" ? "历史工具结果" : "历史工具参数";
  const filePath = paths.get(String(block.tool_use_id ?? block.id));
  return { label: filePath ? `${label} · ${baseName(filePath)}` : label, filePath };
}

/** Whether the value is a signature or a picture. These are long, and don't contain text. */
function isOpaque(value: Record<string, unknown>, name: string): boolean {
  if (value.type === "thinking") return name === "signature" || name === "thinkingSignature";
  if (value.type === "redacted_thinking") return name === "data";
  return value.type === "base64" && name === "data" && String(value.media_type).startsWith("image/");
}
