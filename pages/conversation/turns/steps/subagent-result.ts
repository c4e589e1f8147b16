// The answer of a delegated agent, and the tokens and time that it has used.
import type { SubagentUsage } from "../../messages/tool-results.ts";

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
