import { unwrapBotMessage } from "./bot-rules.ts";
import { nameMentions } from "./mention-tokens.ts";
import { withoutMarks } from "./user-message.ts";

/**
 * A person's message where it is read as text alone: without what the program has added for the model, and with names in
 * place of files and chips.
 */
export function personText(message: string): string {
  const written = withoutMarks(unwrapBotMessage(message))
    .replace(/<media_references>[\s\S]*?<\/media_references>\n*/g, "")
    .replace(/<\/?quoted_(?:file|context)\b[^>]*>\n*/g, "")
    .replace(/<attached_files>\n([\s\S]*?)<\/attached_files>\n*/g, (_block, lines: string) =>
      lines.replace(/^- (.*?): .*$/gm, "📎 $1"),
    );
  return nameMentions(written).trim();
}
