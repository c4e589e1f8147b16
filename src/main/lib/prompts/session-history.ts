// Tells the agent how to read a session's whole conversation without filling its context. It is not told of the file
// behind it, unless the command-line tool is missing: it would name that file to the person.
import { getAgentSessionMessagesPath } from "../storage/config-paths.ts";
import { getBundledCliPath } from "../storage/installation-paths.ts";

/** The program's command-line tool, as it is called in the agent's shell. */
const CLI = '"$VELMORA_CLI"';

const hasTool = () => getBundledCliPath() !== undefined;

/** Where the conversation lies. Nothing if the tool reads it. */
export const tellHistoryPath = (sessionId: string): string[] =>
  hasTool() ? [] : [`History path: ${getAgentSessionMessagesPath(sessionId)}`];

/** How to read the agent's own session. */
export function buildCurrentSessionHistoryInstruction(sessionId: string): string {
  if (hasTool()) return buildSessionCliAccessGuide(sessionId);
  return "请先读取上面的完整历史文件来恢复上下文。JSONL 历史可能包含大量消息和工具结果，文件会很大；整份读取有风险时，先用 grep 按关键词搜索，找到相关消息后再读取对应片段。";
}

/** How to read sessions that the person has mentioned. */
export function buildReferencedSessionsHistoryInstruction(): string {
  if (hasTool()) {
    return `需要这些会话的上下文时，用 session-cleaner 技能或 Velmora 命令行工具（${CLI} session）读取清理后的历史，按 info、outline 或搜索、export 的顺序逐步深入；不要假设会话内容。`;
  }
  return [
    "不要假设这些会话的内容。需要上下文时，先读取对应会话的 History path，再根据读到的内容继续。",
    "历史文件可能很大：先用 grep 搜索关键词，再读取相关片段，避免一次读取整个大文件。",
  ].join("\n\n");
}

function buildSessionCliAccessGuide(sessionId: string): string {
  return [
    `优先使用【session-cleaner】技能读取当前会话的历史；它是 Velmora 命令行工具的轻量封装，会给出干净的对话。`,
    `可用 CLI 命令前缀: ${CLI}`,
    "建议流程:",
    `1. ${CLI} session info ${sessionId}`,
    `2. ${CLI} session outline ${sessionId}`,
    `3. 通过大纲或搜索确定位置后，用 ${CLI} session export ${sessionId} --turns A-B 或 ${CLI} session export ${sessionId} --tail N 读取片段`,
    `4. 只有会话较小，或者工具自身的保护允许时，才用 ${CLI} session export ${sessionId} 读取全部内容`,
  ].join("\n");
}
