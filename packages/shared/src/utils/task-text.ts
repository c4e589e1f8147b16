// What a person typed, out of a user message that the program has put context around.
import { unwrapBotMessage } from "./bot-rules.ts";

/** The parts of a user message that matter here; its text blocks hold `text`. */
export type MessageContent = string | readonly { type: string; text?: string }[];

const TIME_LINE = /^\*\*当前时间:.*\*\*(?:\r?\n\s*|$)/;
const LEADING_BLOCKS = /^(?:<(workspace_state|project_memory|working_directory)>[\s\S]*?<\/\1>\s*)+/;
const FILE_BLOCKS = /<(attached_files|media_references)>[\s\S]*?<\/\1>/g;

export function taskText(content: MessageContent): string {
  const text =
    typeof content === "string"
      ? content
      : content.flatMap((block) => (block.type === "text" ? [block.text ?? ""] : [])).join("\n");
  return unwrapBotMessage(text.replace(TIME_LINE, "").replace(LEADING_BLOCKS, "")).replace(FILE_BLOCKS, "").trim();
}
