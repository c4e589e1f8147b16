// The agent's own list of tasks, reconstructed from its tool calls.
import type { ContentBlock, SDKMessage, SDKUserMessage, ToolUseBlock } from "@velmora/shared/types/agent-message.ts";
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { parseJsonRecord } from "@velmora/shared/utils/parse-json.ts";
import type { AssistantTurn } from "./agent-turn.ts";
import { expandThinkTags, getContentBlocks } from "./message-text.ts";

export interface TaskActivity {
  toolUseId: string;
  toolName: "TaskCreate" | "TaskUpdate";
  input: Record<string, unknown>;
  result?: string;
}

/**
 * The changes that the agent has made to its list in this turn. Those of delegated agents to their own lists are left
 * out.
 */
export function collectTurnTaskActivities({ assistantMessages, turnMessages }: AssistantTurn): TaskActivity[] {
  const delegated = new Set<string | null>();
  const blocks: ContentBlock[] = [];
  for (const message of assistantMessages) {
    const isDelegated = delegated.has(message.parent_tool_use_id);
    for (const block of expandThinkTags(getContentBlocks(message))) {
      if (block.type === "tool_use" && (block.name === "Agent" || block.name === "Task")) delegated.add(block.id);
      if (!isDelegated) blocks.push(block);
    }
  }
  return readActivities(blocks, collectResults(turnMessages));
}

/** Leaves out failed calls, because they haven't changed anything. */
function readActivities(blocks: ContentBlock[], results: Map<string, CallResult>): TaskActivity[] {
  return blocks.flatMap((block) => {
    if (!isTaskCall(block)) return [];
    const { text, hasFailed } = results.get(block.id) ?? {};
    return hasFailed ? [] : [{ toolUseId: block.id, toolName: block.name, input: block.input, result: text }];
  });
}

type TaskCall = ToolUseBlock & { name: TaskActivity["toolName"] };

/**
 * Whether the agent changes its task list with this call. Such calls aren't shown in the conversation, because the list
 * is shown beside it.
 */
export function isTaskCall(block: ContentBlock): block is TaskCall {
  return block.type === "tool_use" && (block.name === "TaskCreate" || block.name === "TaskUpdate");
}

interface CallResult {
  text?: string;
  hasFailed: boolean;
}

function collectResults(messages: SDKMessage[]): Map<string, CallResult> {
  const results = new Map<string, CallResult>();
  for (const message of messages) {
    if (message.type !== "user") continue;
    for (const block of getContentBlocks(message)) {
      if (block.type !== "tool_result") continue;
      results.set(block.tool_use_id, {
        text: resultText(message, block.content),
        hasFailed: block.is_error === true,
      });
    }
  }
  return results;
}

/** Returns the titles of the tasks from earlier turns, by their ids. */
export function collectTaskSubjects(messages: SDKMessage[]): Map<string, string> {
  const blocks = messages.flatMap((message) =>
    message.type === "assistant" && !message.parent_tool_use_id ? getContentBlocks(message) : [],
  );
  const activities = blocks.some(isTaskCall) ? readActivities(blocks, collectResults(messages)) : [];
  return new Map(buildTaskList(activities, true).map(({ id, subject }) => [id, subject]));
}

function resultText({ tool_use_result: details }: SDKUserMessage, content: string | ContentBlock[]) {
  if (isRecord(details)) return JSON.stringify(details);
  if (typeof content === "string") return content;
  return contentTexts(content).join("") || undefined;
}

const STATUSES = ["pending", "in_progress", "completed", "blocked", "cancelled", "error", "deleted"] as const;
export type TaskStatus = (typeof STATUSES)[number];

export interface TaskItem {
  id: string;
  subject: string;
  status: TaskStatus;
  /** Describes the task as an activity, to be shown while it is in progress. */
  activeForm?: string;
}

const CLOSED: readonly TaskStatus[] = ["completed", "cancelled", "error", "deleted"];

/** Returns the task that the agent is working on, or else the next open one. */
export function findCurrentTask(tasks: TaskItem[]): TaskItem | undefined {
  return (
    tasks.findLast(({ status }) => status === "in_progress") ?? tasks.find(({ status }) => !CLOSED.includes(status))
  );
}

/** For a list without open tasks. These are only the agent's own steps: what the person has asked for may go on. */
export function describeEnd(tasks: TaskItem[], goesOn: boolean): string {
  const end = tasks.every(({ status }) => status === "completed") ? "步骤已完成" : "步骤已结束";
  return goesOn ? `${end}，工作还在进行` : end;
}

/** After the run has ended, no task is in progress. `subjects` contains the titles of tasks from earlier turns. */
export function buildTaskList(
  activities: TaskActivity[],
  hasEnded: boolean,
  subjects: ReadonlyMap<string, string> = new Map(),
): TaskItem[] {
  const tasks = new Map<string, TaskItem>();
  for (const activity of activities) {
    const task = activity.toolName === "TaskCreate" ? createTask(activity) : updateTask(activity, tasks, subjects);
    if (task) tasks.set(task.id, task);
  }
  const left = [...tasks.values()].filter(({ status }) => status !== "deleted");
  return hasEnded
    ? left.map(({ activeForm, ...task }) =>
        task.status === "in_progress" ? { ...task, status: "pending" } : { ...task, ...(activeForm && { activeForm }) },
      )
    : left;
}

const text = (value: unknown) => (typeof value === "string" ? value : undefined);
const idText = (value: unknown) => (typeof value === "number" ? String(value) : text(value));

function createTask({ toolUseId, input, result }: TaskActivity): TaskItem {
  const created = readTask(result);
  const activeForm = text(input.activeForm);
  return {
    id: idText(created?.id) ?? toolUseId,
    subject: text(input.subject) ?? text(created?.subject) ?? text(input.description) ?? "未命名任务",
    status: "pending",
    ...(activeForm && { activeForm }),
  };
}

/** Undefined if the result is a plain text, which has no id. Then the id of the call is used. */
function readTask(result = ""): Record<string, unknown> | undefined {
  const task = parseJsonRecord(result)?.task;
  return isRecord(task) ? task : undefined;
}

function updateTask(
  { input }: TaskActivity,
  tasks: Map<string, TaskItem>,
  subjects: ReadonlyMap<string, string>,
): TaskItem | undefined {
  const id = idText(input.taskId ?? input.task_id ?? input.id);
  if (id === undefined) return undefined;
  const known = tasks.get(id);
  const activeForm = text(input.activeForm) ?? known?.activeForm;
  return {
    id,
    subject: text(input.subject) ?? known?.subject ?? subjects.get(id) ?? `任务 #${id}`,
    status: STATUSES.find((status) => status === input.status) ?? known?.status ?? "pending",
    ...(activeForm && { activeForm }),
  };
}
