// Tools that belong to the application rather than to a run's work: plan mode, questions to the person, and the list of
// visible tasks. What they ask of the person happens in the approval; the tool itself only answers the model.
import type { CustomToolDefinition } from "@velmora/shared/types/agent-runtime.ts";
import { PLAN_APPROVED } from "@velmora/shared/utils/tool-results.ts";
import type { LoopTool } from "../../agent-loop/agent-loop.ts";
import type { CanUseTool } from "../../run/agent-adapter.ts";
import type { ToldTime } from "../told-time.ts";
import { wrapCustomToolDefinitions } from "./tool-permission.ts";
import { createJsonToolResult, createTextToolResult } from "./tool-results.ts";
import { flag, list, object, oneOf, text } from "./tool-schemas.ts";
import { createVisibleTaskList, TASK_STATUSES, type VisibleTask } from "./visible-tasks.ts";

/** The answer if the agent has planned by itself, without the person's plan mode: nobody is asked for approval. */
const UNASKED = "本工作是“完全自动”，不会请用户审批计划。用户要先看计划的，把它写进答复并结束本轮，等他回复";
const BLOCKS = list(text(), "关联区块 ID。");

/** The tools with a task list of their own, made anew for each run. It begins with the tasks of earlier runs. */
export function buildVelmoraProductToolDefinitions(
  canUseTool?: CanUseTool,
  tasks?: VisibleTask[],
  toldTime?: ToldTime,
): LoopTool[] {
  return [
    ...wrapCustomToolDefinitions(conversationTools(toldTime), canUseTool && tellTimeOfRefusals(canUseTool, toldTime)),
    ...wrapCustomToolDefinitions(taskTools(tasks), canUseTool),
  ];
}

/** In the last line, which isn't shown as the person's wish for a plan. */
function tellTimeOfRefusals(canUseTool: CanUseTool, toldTime?: ToldTime): CanUseTool {
  return async (...call) => {
    const decision = await canUseTool(...call);
    if (decision.behavior === "allow") return decision;
    return { ...decision, message: [decision.message, toldTime?.news()].filter(Boolean).join(" ") };
  };
}

function conversationTools(toldTime?: ToldTime): CustomToolDefinition[] {
  return [
    {
      name: "EnterPlanMode",
      label: "进入计划模式",
      description:
        "进入计划模式。进入后只能调研、整理计划；将完整计划写入会话 plan/ 目录，并等待用户批准后再执行写操作。",
      promptSnippet: "进入计划模式，先调研，将完整计划写入 plan Markdown 文档，再等待用户确认。",
      parameters: object({}, { reason: text("进入计划模式的原因。") }),
      execute: async (_id, input) =>
        createTextToolResult(`已进入计划模式。${input.unasked ? `${UNASKED}。` : ""}`, { active: true, input }),
    },
    {
      name: "ExitPlanMode",
      label: "提交计划审批",
      description:
        "向用户提交计划并请求批准。应传入 planFile 以便用户在右侧只读预览完整 Markdown 计划；用户批准后才能退出计划模式并继续执行。",
      promptSnippet: "提交计划审批：附上已写入 plan/ 目录的 Markdown 计划文件，等待用户批准后继续执行。",
      parameters: object(
        { planFile: text("当前会话 plan/ 目录内、待审批的 Markdown 计划文件绝对路径（必填）。") },
        {
          plan: text("计划正文或摘要。"),
          allowedPrompts: list(
            object({
              tool: text("批准后可执行的工具，通常为 Bash。"),
              prompt: text("批准后可执行的命令或操作描述。"),
            }),
          ),
        },
      ),
      async execute(_id, input) {
        const text = input.unasked ? `计划模式已经结束。${UNASKED}；否则现在按计划执行。` : PLAN_APPROVED;
        const told = [text, toldTime?.news()].filter(Boolean).join("\n");
        return createTextToolResult(told, { approved: !input.unasked, input });
      },
    },
    {
      name: "AskUserQuestion",
      label: "询问用户",
      description: "当需要用户选择、补充信息或确认偏好时调用，Velmora会展示可交互问答横幅。",
      promptSnippet: "向用户提出结构化问题并等待回答。",
      parameters: object(
        {
          questions: list(
            object(
              { question: text("要询问用户的问题。") },
              {
                header: text("简短标题。"),
                multiSelect: flag("是否允许多选。"),
                options: list(
                  object(
                    { label: text("选项标签。") },
                    { description: text("选项说明。"), preview: text("可选预览内容。") },
                  ),
                ),
              },
            ),
          ),
        },
        { answers: { type: "object", additionalProperties: text() } },
      ),
      // The approval step has already asked the person and put the answers into the input.
      async execute(_id, input) {
        const note = toldTime?.news();
        return createJsonToolResult({ answers: input.answers ?? {}, ...(note && { note }) });
      },
    },
  ];
}

function taskTools(earlier?: VisibleTask[]): CustomToolDefinition[] {
  const tasks = createVisibleTaskList(earlier);
  return [
    {
      name: "TaskCreate",
      label: "创建任务",
      description: "创建一个可见进度任务，用于多步骤或长耗时工作。",
      promptSnippet: "创建一个可见进度任务。",
      parameters: object(
        { subject: text("任务标题。") },
        { description: text("任务说明。"), activeForm: text("当前活动形态或阶段。"), blocks: BLOCKS },
      ),
      execute: async (_id, input) => createJsonToolResult({ task: tasks.create(input) }),
    },
    {
      name: "TaskUpdate",
      label: "更新任务",
      description: "更新已有可见进度任务的状态、标题或说明。",
      promptSnippet: "更新可见进度任务。",
      parameters: object(
        { taskId: text("任务 ID。") },
        {
          status: oneOf(TASK_STATUSES),
          subject: text("新的任务标题。"),
          description: text("新的任务说明。"),
          activeForm: text("当前活动形态或阶段。"),
          blocks: BLOCKS,
        },
      ),
      execute: async (_id, input) => createJsonToolResult({ task: tasks.update(input) }),
    },
    {
      name: "TaskGet",
      label: "查看任务",
      description: "读取某个可见进度任务的当前状态。",
      promptSnippet: "查看可见进度任务。",
      parameters: object({ taskId: text("任务 ID。") }),
      execute: async (_id, input) => createJsonToolResult({ task: tasks.get(input) }),
    },
    {
      name: "TaskList",
      label: "任务列表",
      description: "列出可见进度任务：本轮创建的，和此前尚未完成的。",
      promptSnippet: "列出可见进度任务。",
      parameters: object({}, { reason: text("读取任务列表的原因。") }),
      execute: async () => createJsonToolResult({ tasks: tasks.list() }),
    },
    {
      name: "TodoRead",
      label: "读取待办",
      description: "列出可见进度任务，与 TaskList 相同。",
      promptSnippet: "读取当前待办列表。",
      parameters: object({}),
      execute: async () => createJsonToolResult({ todos: tasks.list() }),
    },
  ];
}
