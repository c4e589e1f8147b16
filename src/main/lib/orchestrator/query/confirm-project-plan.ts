import type { OrchestratorNeeds } from "../run-stages/order.ts";

const PUBLISH = "确认发布";

/** True only if the person chooses to publish. Any other answer, a stop or no answer at all counts as a no. */
export async function confirmProjectPlan(
  { questions, events }: Pick<OrchestratorNeeds, "questions" | "events">,
  sessionId: string,
  summary: string,
  signal?: AbortSignal,
): Promise<boolean> {
  if (signal?.aborted) return false;
  const question = `请确认以下任务计划，确认后将正式发布。\n\n${summary}`;
  const options = [
    { label: PUBLISH, description: "按以上负责人、验收人和依赖创建全部任务。" },
    { label: "继续修改", description: "暂不创建任务，返回对话修改计划。" },
  ];
  const input = { questions: [{ question, header: "任务计划", options, multiSelect: false }] };
  const decision = await questions.handleAskUserQuestion(sessionId, input, signal, (request) =>
    events.tell(sessionId, { type: "ask_user_request", request }),
  );
  if (decision.behavior !== "allow") return false;
  return (decision.updatedInput?.answers as Record<string, string> | undefined)?.[question] === PUBLISH;
}
