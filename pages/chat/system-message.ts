import type { SystemPromptConfig } from "@velmora/shared/types/system-prompt.ts";

/** Returns undefined if the prompt was deleted. */
export function buildChatSystemMessage(
  promptId: string,
  { prompts, appendDateTimeAndUserName }: SystemPromptConfig,
  userName: string,
): string | undefined {
  const content = prompts.find(({ id }) => id === promptId)?.content;
  if (content === undefined || !appendDateTimeAndUserName) return content;
  const now = new Date().toLocaleString("zh-CN", {
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
    weekday: "long",
  });
  return `${content}\n\n---\n当前时间: ${now}\n用户名: ${userName}`;
}
