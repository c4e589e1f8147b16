// Finds and replaces the pictures in the messages of a model request. The stored conversation isn't changed.
import type { ImageContent, Message, TextContent, ToolResultMessage, UserMessage } from "../agent-loop/agent-loop.ts";
import { digestOf } from "./media-service.ts";

/** The results of these tools contain screenshots, which have their own rules. */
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

/** Returns the message with its pictures replaced by `change`, which gets each picture with its hash as the id. */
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
/** Long enough to contain the checksums at the end of a picture's data. */
const TAIL_LENGTH = 64;
const remembered = new Map<string, string>();

/**
 * Each model request contains the pictures of the whole conversation in new objects. Computing all hashes again would
 * take seconds, so they are kept by the picture's position and the end of its data.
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
