// The answer of a delegated agent, and the tokens and time that it has used.
import type { SubagentUsage } from "../messages/tool-results.ts";

export interface SubagentResult {
  text: string;
  usage?: SubagentUsage;
}

/** The usage may be part of the text, in a tag that isn't shown. */
export function parseSubagentResult(result: string): SubagentResult {
  const block = /<usage>([\s\S]*?)<\/usage>/.exec(result);
  const count = (name: string) => Number(new RegExp(`${name}:\\s*(\\d+)`).exec(block?.[1] ?? "")?.[1] ?? 0);
  const usage = {
    totalTokens: count("total_tokens"),
    toolUses: count("tool_uses"),
    durationMs: count("duration_ms"),
  };
  const text = result
    .replace(block?.[0] ?? "", "")
    .replace(/^agentId:.*(?:\n|$)/gm, "")
    .replace(/<\/?output>/g, "")
    .trim();
  return { text, ...(usage.totalTokens + usage.toolUses + usage.durationMs > 0 && { usage }) };
}

/** For example "850ms", "12.3s" or "1m 5s". */
export function formatElapsedShort(milliseconds: number): string {
  if (milliseconds < 1000) return `${milliseconds}ms`;
  if (milliseconds < 60_000) return `${(milliseconds / 1000).toFixed(1)}s`;
  const seconds = Math.round(milliseconds / 1000);
  return `${Math.floor(seconds / 60)}m ${seconds % 60}s`;
}
