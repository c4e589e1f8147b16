// What happens at the end of a run: who is notified, and with which text.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { AgentStreamCompletePayload } from "@velmora/shared/types/agent-stream.ts";

type Completion = Pick<
  AgentStreamCompletePayload,
  "triggeredBy" | "stoppedByUser" | "resultSubtype" | "hasFailed" | "backgroundTasksPending"
>;
type Session = Pick<AgentSessionMeta, "sourceDelegationId"> | undefined;

/** False for a delegated session: it reports to the session above it, not to the person. */
export function isNotifiableCompletion({ completion, session }: { completion: Completion; session: Session }): boolean {
  return completion.triggeredBy !== "delegation" && !session?.sourceDelegationId;
}

/** How the run ended, if the person should be notified. Null if they have stopped it, or if it will go on. */
export function endToRemindOf(input: {
  completion: Completion;
  session: Session;
  hasStreamError: boolean;
}): "success" | "failure" | null {
  const { completion, hasStreamError } = input;
  const { stoppedByUser, resultSubtype = "success", hasFailed, backgroundTasksPending } = completion;
  if (stoppedByUser || backgroundTasksPending || resultSubtype === "paused" || !isNotifiableCompletion(input))
    return null;
  return hasFailed || hasStreamError || resultSubtype !== "success" ? "failure" : "success";
}

const END_TEXTS: Record<string, string> = {
  error_max_turns: "任务被中断：已达到轮次上限。继续对话可让 Agent 接着完成。",
  max_tokens: "回答到了模型的长度上限，没有写完。说“继续”可让 Agent 接着写。",
  error_max_budget_usd: "任务被中断：已达到预算上限。",
  error_during_execution: "任务执行过程中发生错误。",
  empty_response: "Agent 本轮结束了，但没有返回任何可展示内容。你的消息已保留，可以直接重试或切换模型。",
};

/** The notice to show when a run didn't end normally. */
export function describeCompletion(completion: {
  resultSubtype?: string;
  resultErrors?: string[];
  stoppedByUser?: boolean;
}): { kind: "info" | "warning"; text: string } | null {
  const { resultSubtype: subtype, resultErrors = [], stoppedByUser } = completion;
  if (subtype === "paused") return { kind: "info", text: "任务已暂停，可继续任务。" };
  if (!subtype || subtype === "success" || stoppedByUser) return null;
  const reason = resultErrors.map((text) => text.trim()).find(Boolean);
  const known = Object.hasOwn(END_TEXTS, subtype) ? END_TEXTS[subtype]! : `任务异常结束（${subtype}）`;
  return { kind: "warning", text: reason ? `任务执行出错：${reason}` : known };
}
