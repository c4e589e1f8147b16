// Prepares the text of a finished answer for Feishu's cards.
import { cutText, headOf } from "@velmora/shared/utils/cut-text.ts";

const MAX_REPLY_LENGTH = 25_000;

export interface ToolSummary {
  toolName: string;
  count: number;
}

export interface AgentReplyResult {
  text: string;
  /** In the order of their first use. */
  toolSummaries: readonly ToolSummary[];
  /** Seconds. */
  duration: number;
}

export function accumulateToolStart(summaries: Map<string, ToolSummary>, toolName: string): void {
  summaries.set(toolName, { toolName, count: (summaries.get(toolName)?.count ?? 0) + 1 });
}

export function formatToolSummaryLine(summaries: readonly ToolSummary[], duration: number): string {
  const tools = summaries.map(({ toolName, count }) => `${toolName} x${count}`).join(", ");
  return [tools && `工具 ${tools}`, duration > 0 && `${Math.round(duration)}s`].filter(Boolean).join(" | ");
}

export function truncateForFeishu(text: string): string {
  return cutText(text, MAX_REPLY_LENGTH, "\n\n... [内容过长，请在Velmora中查看完整回复]");
}

/** Cuts between paragraphs, or else between lines, if that leaves a piece of at least half the limit. */
export function splitLongContent(text: string, limit = MAX_REPLY_LENGTH): string[] {
  const pieces: string[] = [];
  let rest = text;
  while (rest.length > limit) {
    const breaks = [rest.lastIndexOf("\n\n", limit), rest.lastIndexOf("\n", limit)];
    const cut = breaks.find((at) => at >= limit / 2) ?? headOf(rest, limit).length;
    pieces.push(rest.slice(0, cut));
    rest = rest.slice(cut).trimStart();
  }
  return rest || pieces.length === 0 ? [...pieces, rest] : pieces;
}

/** Turns "@name" into a mention. If two members have the same name, the later one is mentioned. */
export function convertMentionsToAtTags(text: string, members: readonly { openId: string; name: string }[]): string {
  const ids = new Map(members.map(({ name, openId }) => [name, openId]));
  if (ids.size === 0) return text;
  const names = [...ids.keys()].sort((a, b) => b.length - a.length);
  const choices = names.map((name) => name.replace(/[\\^$.*+?()[\]{}|]/g, "\\$&")).join("|");
  return text.replace(new RegExp(`@(${choices})(?!\\w)`, "g"), (_, name) => `<at id=${ids.get(name)}>${name}</at>`);
}
