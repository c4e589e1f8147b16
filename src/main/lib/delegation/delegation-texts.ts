// The texts that pass between an agent and its children, checked and cut to length. Lengths count UTF-16 code units.
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import type { ReasoningLevel } from "@velmora/shared/types/model-channel.ts";
import { headOf } from "@velmora/shared/utils/cut-text.ts";
import { PI_EXTENDED_THINKING_LEVELS } from "@velmora/shared/utils/models/reasoning-profiles.ts";
import { items, paragraphs } from "../prompts/sections/markdown.ts";
import { findLastAnswer } from "../run/last-answer.ts";
import type { DelegationRecord } from "./delegation-records.ts";

export const DELEGATION_GOAL_CHAR_LIMIT = 1000;
const TITLE_LENGTH = 80;

export function normalizeTitle(title: string | undefined, fallback: string): string {
  return headOf(title?.trim() || fallback, TITLE_LENGTH);
}

export function assertThinkingLevel(value: unknown): ReasoningLevel | undefined {
  if (value === undefined || value === null) return undefined;
  const level = PI_EXTENDED_THINKING_LEVELS.find((known) => known === value);
  if (!level) throw new Error(`无效的子会话思考强度: ${value}`);
  return level;
}

/** Says with each level that it is the requested one, since the model may have run with another. */
export function getThinkingLevelSummary(thinkingLevel: ReasoningLevel | undefined) {
  return { thinkingLevel, thinkingLevelSemantics: "configured/requested" as const };
}

export function buildDelegationTaskWithSharedContext(sharedContext: string | undefined, task: string): string {
  const context = sharedContext?.trim();
  return context ? `共享背景：\n${context}\n\n子任务：\n${task.trim()}` : task.trim();
}

/** The first message of a child session. Task cards find the task in it between its heading and the next one. */
export function buildDelegationPrompt(
  record: DelegationRecord,
  task: string,
  expectedOutput = "",
  specialist?: string,
): string {
  const limits = [
    "只处理这项子任务，不要扩展到父任务的其他部分。",
    "不要再创建新的协作子会话。",
    "文件改动保持最小，并在最终回复中写明改动的路径和验证结果。",
    "信息不足时列出缺少什么，不要编造。",
  ];
  if (record.permissionMode === "plan") {
    limits.push("你处于计划模式：在此期间不要做任何改动，把发现和计划写进最终回复，不要请求计划审批（ExitPlanMode）。");
  }
  return paragraphs(
    `${specialist ? `你是专员「${specialist}」。` : "你是Velmora协作子 Agent。"}你由父 Agent 会话 ${record.parentSessionId} 委派创建，委派 ID 为 ${record.delegationId}。`,
    "## 工作边界",
    items(...limits),
    "## 子任务角色",
    record.role,
    "## 子任务",
    task.trim(),
    "## 输出要求",
    expectedOutput.trim() || "最终回复请包含：关键发现、已执行操作、验证结果、剩余风险或建议。",
  );
}

export function summarizeChildResult(newestFirst: Iterable<SDKMessage>): string {
  return findLastAnswer(newestFirst) ?? "子会话已结束，但未找到可摘要的 assistant 文本。请打开子会话查看完整记录。";
}
