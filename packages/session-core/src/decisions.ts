// What the person has decided when a tool asked them, as the agent is told of it later.
import { readFileSync } from "node:fs";
import type { SDKMessage } from "@velmora/shared/types/agent-message.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { HALTED, wishForPlan } from "@velmora/shared/utils/tool-results.ts";

const ANSWER = "（回答提问）";
const APPROVED_PLAN = "（批准了计划";

/** Whether a text of `describeDecision` is an answer to a question. */
export const isAnswer = (decision: string): boolean => decision.startsWith(ANSWER);
export const isApprovedPlan = (decision: string): boolean => decision.startsWith(APPROVED_PLAN);

/** Undefined for every line of a transcript that holds no decision. */
export function decisionOf(line: SDKMessage | undefined): string | undefined {
  if (line?.type !== "user" || !Array.isArray(line.message.content)) return undefined;
  const [result] = line.message.content;
  if (result?.type !== "tool_result") return undefined;
  return describeDecision(contentTexts(result.content ?? []).join(""), line.tool_use_result);
}

/** Undefined for the result of a tool that asks nobody. */
export function describeDecision(result: string, details: unknown): string | undefined {
  const { answers, approved, input } = (details ?? {}) as { answers?: object; approved?: boolean; input?: Plan };
  if (answers) return `${ANSWER}${JSON.stringify(answers)}`;
  if (approved) return describePlan(input);
  const wish = wishForPlan(result);
  return wish === undefined ? undefined : `（答复计划）${HALTED.planSentBack}${wish}`;
}

interface Plan {
  planFile?: string;
  plan?: string;
}

function describePlan({ planFile, plan = "" }: Plan = {}): string {
  const text = (planFile && readPlan(planFile)) || plan;
  return `${APPROVED_PLAN}${planFile ? `，全文在 ${planFile}` : ""}）${text}`;
}

function readPlan(path: string): string | undefined {
  try {
    return readFileSync(path, "utf8").trim();
  } catch {
    return undefined;
  }
}
