// Leaves the texts of written files out of compactions: the files hold them.
import { accessSync, constants, realpathSync, statSync } from "node:fs";
import { resolve } from "node:path";
import type { AgentMessage, ExtensionFactory } from "../../agent-loop/agent-loop.ts";
import { isUnder } from "../../storage/real-path.ts";

const WRITTEN = "文件已写入；正文保存在工作文件中，精确修改前请读取文件。";

/** `roots` are the folders of the run. Relative paths are resolved against the first one. */
export function contentCompactionExtension(roots: readonly string[]): ExtensionFactory {
  return (api) => {
    api.on("session_before_compact", ({ preparation }) => {
      // The call that writes a file may be in one list, and its result in the other.
      const { messagesToSummarize, turnPrefixMessages } = preparation;
      const messages = prepareContentCompaction([...messagesToSummarize, ...turnPrefixMessages], roots);
      preparation.messagesToSummarize = messages.slice(0, messagesToSummarize.length);
      preparation.turnPrefixMessages = messages.slice(messagesToSummarize.length);
    });
  };
}

export function prepareContentCompaction(messages: AgentMessage[], roots: readonly string[]): AgentMessage[] {
  const written = new Set(
    messages.flatMap((message) =>
      message.role === "toolResult" && message.toolName === "write" && !message.isError ? message.toolCallId : [],
    ),
  );
  return messages.map((message) => {
    if (message.role !== "assistant") return message;
    const content = message.content.map((block) => {
      if (block.type !== "toolCall" || block.name !== "write" || !written.has(block.id)) return block;
      const { path, content } = block.arguments;
      const isKept = typeof path === "string" && typeof content === "string" && holdsFile(path, roots);
      return isKept ? { ...block, arguments: { ...block.arguments, content: WRITTEN } } : block;
    });
    return { ...message, content };
  });
}

/** Whether the file is certainly still there. If in doubt, its text stays in the conversation. */
function holdsFile(path: string, roots: readonly string[]): boolean {
  try {
    const file = realpathSync.native(resolve(roots[0] ?? "", path));
    accessSync(file, constants.R_OK);
    return statSync(file).isFile() && roots.some((root) => isUnder(file, root));
  } catch {
    return false;
  }
}
