// Messages of made-up pictures: each is told apart by its letters alone.
import type { ImageContent, Message } from "../agent-loop/agent-loop.ts";
import { digestOf } from "./media-service.ts";

export const bytesOf = (name: string): Buffer<ArrayBuffer> => Buffer.from(`picture ${name}`);
export const idOf = (name: string): string => digestOf(bytesOf(name));
export const picture = (name: string): ImageContent => ({
  type: "image",
  data: bytesOf(name).toString("base64"),
  mimeType: "image/png",
});

/** The letters after the text stand for pictures. */
export const user = (text: string, pictures = ""): Message => ({
  role: "user",
  content: [{ type: "text", text }, ...[...pictures].map(picture)],
  timestamp: 1,
});

export const toolResult = (toolCallId: string, pictures: string, toolName = "read"): Message => ({
  role: "toolResult",
  toolCallId,
  toolName,
  content: [{ type: "text", text: toolCallId }, ...[...pictures].map(picture)],
  isError: false,
  timestamp: 2,
});

/** One line for each message: its texts, and its pictures by their letter. */
export function outline(messages: readonly Message[]): string[] {
  return messages.map(({ content }) =>
    typeof content === "string"
      ? content
      : content
          .map((block) => {
            if (block.type === "image") return `<${Buffer.from(block.data, "base64").toString().slice(-1)}>`;
            return block.type === "text" ? block.text : block.type;
          })
          .join(" "),
  );
}
