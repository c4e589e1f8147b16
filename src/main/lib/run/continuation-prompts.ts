// Prompts with which the program itself, and not the person, continues a task.

const RESUME = "恢复并继续当前已保存的未完成任务";

/** It may follow a message with which the person has changed the task, or given it up. */
export const RESUME_PROMPT = `${RESUME}，以用户最后说的话为准。已完成的工具结果仍在上下文中；标为中断且可能生效的操作先检查结果，不要直接重复执行。`;

export const COMPACTION_CONTINUATION_PROMPT = `<velmora_compaction_continuation>
当前会话上下文已经安全压缩。请依据压缩摘要、保留的最近上下文和已持久化的交接状态，继续完成原始用户任务。

- 不要重复已经完成或已提交的操作；先核验当前状态。
- 若仍有工作，立即执行下一项具体行动。
- 只有原始需求全部完成时才给出最终答复；若确实受阻，明确说明阻塞原因。
</velmora_compaction_continuation>`;

/** Compares only the beginning: a description of the answer's format may follow, and older versions went on differently. */
export function isContinuationPrompt(text: string): boolean {
  return [RESUME, COMPACTION_CONTINUATION_PROMPT].some((prompt) => text.startsWith(prompt));
}
