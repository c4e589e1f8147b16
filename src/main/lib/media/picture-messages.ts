// The pictures in the messages of a model request. What is changed here is only the request: the stored conversation keeps
// every picture.
import type { ImageContent, Message, TextContent, ToolResultMessage, UserMessage } from "../agent-loop/agent-loop.ts";
import { digestOf } from "./media-service.ts";

/** Their results carry screenshots, which have rules of their own. */
const SCREENSHOT_TOOLS = new Set([
  "ComputerRunRecipe",
  "ComputerOpenApp",
  "ComputerObserve",
  "ComputerKeyboardSequence",
  "ComputerClick",
  "ComputerType",
  "ComputerPress",
  "ComputerHotkey",
  "ComputerScroll",
]);

export function isScreenshotResult(message: { role: string; toolName?: string }): boolean {
  return message.role === "toolResult" && SCREENSHOT_TOOLS.has(message.toolName ?? "");
}

export const note = (text: string): TextContent => ({ type: "text", text });

/** The message with each of its pictures as `change` gives it, which gets the picture's digest as its id. */
export function mapPictures(
  message: Message,
  change: (picture: ImageContent, id: string) => ImageContent | TextContent,
): Message {
  if ((message.role !== "user" && message.role !== "toolResult") || isScreenshotResult(message)) return message;
  if (typeof message.content === "string") return message;
  let isChanged = false;
  const content = message.content.map((block, place) => {
    if (block.type !== "image") return block;
    const changed = change(block, pictureId(message, place, block));
    isChanged ||= changed !== block;
    return changed;
  });
  return isChanged ? { ...message, content } : message;
}

const MAX_REMEMBERED = 10_000;
/** Enough to hold the checksums at the end of a picture's data. */
const TAIL_LENGTH = 64;
const remembered = new Map<string, string>();

/**
 * Each model call brings the pictures of the whole conversation in new objects. Taking the digest of all of them again
 * would cost seconds, so it is remembered by where a picture stands and how it ends.
 */
function pictureId(message: UserMessage | ToolResultMessage, place: number, { data }: ImageContent): string {
  const origin = message.role === "toolResult" ? message.toolCallId : message.timestamp;
  const key = `${origin} ${place} ${data.length} ${data.slice(-TAIL_LENGTH)}`;
  let id = remembered.get(key);
  if (!id) {
    if (remembered.size >= MAX_REMEMBERED) remembered.clear();
    id = digestOf(Buffer.from(data, "base64"));
    remembered.set(key, id);
  }
  return id;
}
