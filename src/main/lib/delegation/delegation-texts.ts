// What agents write into delegations, checked and cut to length. Lengths count UTF-16 code units.
import type { ReasoningLevel } from "@velmora/shared/types/model-channel.ts";
import { PI_EXTENDED_THINKING_LEVELS } from "@velmora/shared/utils/models/reasoning-profiles.ts";

export const RESULT_SUMMARY_CHAR_LIMIT = 50_000;
export const DELEGATION_GOAL_CHAR_LIMIT = 1000;
const TITLE_LENGTH = 80;

export function truncateText(text: string, limit: number): string {
  if (text.length <= limit) return text;
  return `${text.slice(0, limit)}\n\n[内容过长，已截断 ${text.length - limit} 字符]`;
}

export function normalizeTitle(title: string | undefined, fallback: string): string {
  return (title?.trim() || fallback).slice(0, TITLE_LENGTH);
}

export function assertNonBlank(value: unknown, field: string): string {
  const text = typeof value === "string" ? value.trim() : "";
  if (!text) throw new Error(`${field} 不能为空`);
  return text;
}

export function assertThinkingLevel(value: unknown): ReasoningLevel | undefined {
  if (value === undefined || value === null) return undefined;
  const level = PI_EXTENDED_THINKING_LEVELS.find((known) => known === value);
  if (!level) throw new Error(`无效的子会话思考强度: ${value}`);
  return level;
}

/** Told with every level: the model may have run with another one. */
export function getThinkingLevelSummary(thinkingLevel: ReasoningLevel | undefined) {
  return { thinkingLevel, thinkingLevelSemantics: "configured/requested" as const };
}

export function buildDelegationTaskWithSharedContext(sharedContext: string | undefined, task: string): string {
  const context = sharedContext?.trim();
  return context ? `共享背景：\n${context}\n\n子任务：\n${task.trim()}` : task.trim();
}
