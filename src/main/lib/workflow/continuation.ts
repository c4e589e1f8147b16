// Hands a finished run back to the conversation that started it, as the agent's next message.
import { WORKFLOW_RESULT_MARKER, type WorkflowRunView } from "@velmora/shared/types/workflow.ts";
import { cutText } from "@velmora/shared/utils/cut-text.ts";
import type { AgentServices } from "../run/contracts.ts";

const RESULT_LIMIT = 4000;
const NOT_A_REQUEST = "以上是工作流结束后由系统自动回传的结果，不是用户的新请求。";
const AFTER_SUCCESS =
  "请继续完成用户最初交代的任务：检查成果是否符合要求（需要时读取成果文件，发现问题直接修正），然后用几句话向用户汇报结论和成果所在的位置。不要再次准备或运行同一个工作流，也不要重做已经完成的步骤。";
const AFTER_FAILURE =
  "流程没有完成。请向用户说明它停在哪一步、原因是什么、已有的成果在哪里，以及下一步可以怎么做。已交付的完整结果用 mcp__workflow__get_runs 读取，接着做时直接使用。不要自行重新运行工作流。";

type FinishedRun = Pick<
  WorkflowRunView,
  "name" | "status" | "steps" | "artifacts" | "result" | "error" | "scriptError"
>;

/**
 * Resolves when the conversation has dealt with the result, or has it in its queue. The message bears the id of the run,
 * so that it is known after a crash whether it was sent.
 */
export async function continueParentAfterWorkflow(
  { agent, sessions }: AgentServices,
  view: WorkflowRunView,
): Promise<void> {
  const { sessionId, id: messageId } = view;
  const { channelId, modelId, workspaceId, permissionMode } = sessions.getAgentSessionMeta(sessionId) ?? {};
  if (!channelId || (await sessions.searchUserMessage(sessionId, messageId))) return;
  const input = {
    sessionId,
    channelId,
    modelId,
    workspaceId,
    ...buildWorkflowContinuation(view),
    userMessageUuid: messageId,
    permissionModeOverride: permissionMode,
  };
  if (agent.isAgentSessionBusy(sessionId)) {
    agent.enqueueAgentQueuedMessage({ ...input, queueMessageId: messageId, dispatch: "after_current" });
  } else {
    // No callbacks are needed, since the conversation itself shows how the run goes.
    await agent.runAgentHeadless(input, { source: "bridge", onError() {}, onComplete() {} });
  }
}

/** `userMessage` is for the agent, `rawUserMessage` is what the person sees. */
export function buildWorkflowContinuation({ name, status, steps, artifacts, result, error, scriptError }: FinishedRun) {
  const isDone = status === "completed";
  const state = isDone ? "已完成" : "未完成";
  const section = (heading: string, lines: string[]) => lines.length > 0 && [heading, ...lines].join("\n");
  const stepLines = steps.map(
    (step) =>
      `- ${step.name}：${step.status === "completed" ? "已交付" : "未完成"}${step.summary ? `，${step.summary}` : ""}`,
  );
  const pathLines = artifacts.map((path) => `- ${path}`);
  const block = [
    "<workflow_result>",
    `工作流「${name}」已运行结束，状态：${state}。`,
    section("步骤：", stepLines),
    section("成果文件：", pathLines),
    result !== undefined && `最终结果：\n${shorten(JSON.stringify(result, null, 1))}`,
    error && `错误：${scriptError ?? error}`,
    "</workflow_result>",
  ];
  return {
    userMessage: `${block.filter(Boolean).join("\n")}\n\n${NOT_A_REQUEST}${isDone ? AFTER_SUCCESS : AFTER_FAILURE}`,
    rawUserMessage: `${WORKFLOW_RESULT_MARKER}工作流「${name}」${state}，Velmora接着处理结果`,
  };
}

function shorten(text: string): string {
  return cutText(text, RESULT_LIMIT, "…（已截断，可调用 mcp__workflow__get_runs 查看）");
}
