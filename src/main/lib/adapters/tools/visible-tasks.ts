// The tasks that a run shows to the person while it works. Later runs of the same conversation go on with them.
import { contentTexts } from "@velmora/shared/utils/content-texts.ts";
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { parseJsonRecord } from "@velmora/shared/utils/parse-json.ts";
import type { SessionManager } from "../../agent-loop/agent-loop.ts";

export const TASK_STATUSES = [
  "pending",
  "in_progress",
  "completed",
  "blocked",
  "cancelled",
  "error",
  "deleted",
] as const;

export interface VisibleTask {
  id: string;
  subject: string;
  status: (typeof TASK_STATUSES)[number];
  description?: string;
  activeForm?: string;
  blocks?: string[];
}

type TaskInput = Record<string, unknown>;

const ENDED: readonly VisibleTask["status"][] = ["completed", "cancelled", "error", "deleted"];

export function createVisibleTaskList(earlier: readonly VisibleTask[] = []) {
  /** In the order of first creation. */
  const tasks = new Map(earlier.map((task) => [task.id, task]));
  const nextId = () => String(Math.max(0, ...[...tasks.keys()].map(Number).filter(Number.isSafeInteger)) + 1);
  const past = new Set(earlier.filter(({ status }) => ENDED.includes(status)));
  /** Leaves out tasks that earlier runs have finished. */
  const list = () => [...tasks.values()].filter((task) => task.status !== "deleted" && !past.has(task));

  const store = (id: string, input: TaskInput, earlier?: VisibleTask): VisibleTask => {
    const description = readText(input.description) ?? earlier?.description;
    const activeForm = readText(input.activeForm) ?? earlier?.activeForm;
    const blocks = readBlocks(input.blocks) ?? earlier?.blocks;
    const task: VisibleTask = {
      id,
      subject: firstName(input.subject, input.title, input.name) ?? earlier?.subject ?? `任务 #${id}`,
      status: earlier?.status ?? "pending",
      ...(description !== undefined && { description }),
      ...(activeForm !== undefined && { activeForm }),
      ...(blocks && { blocks }),
    };
    tasks.set(id, task);
    return task;
  };

  const requireId = (id: string | undefined): string => {
    if (!id) throw new Error("taskId 必填");
    return id;
  };

  return {
    /** Ids are numbers, because models often copy long ids wrongly. */
    create: (input: TaskInput): VisibleTask => store(firstId(input.id, input.taskId, input.task_id) ?? nextId(), input),

    update(input: TaskInput): VisibleTask {
      const id = requireId(firstId(input.taskId, input.task_id, input.id));
      const known = tasks.get(id);
      if (!known) throw new Error(`没有编号为 ${id} 的任务。${describeTasks(list())}`);
      const task = store(id, input, known);
      const status = TASK_STATUSES.find((known) => known === input.status);
      if (status) task.status = status;
      return task;
    },

    /** Also finds deleted tasks. */
    get(input: TaskInput): VisibleTask {
      const id = requireId(firstId(input.taskId, input.task_id, input.id));
      const task = tasks.get(id);
      if (!task) throw new Error(`任务不存在: ${id}`);
      return task;
    },

    list,
  };
}

function describeTasks(tasks: VisibleTask[]): string {
  if (tasks.length === 0) return "现在没有任务，请先用 TaskCreate 创建。";
  return `现有任务：${tasks.map(({ id, subject }) => `${id}（${subject}）`).join("、")}。`;
}

/** Reads the tasks from the last tool calls of the conversation. */
export function readEarlierTasks(manager: Pick<SessionManager, "getBranch">): VisibleTask[] {
  const tasks = new Map<string, VisibleTask>();
  for (const entry of manager.getBranch()) {
    if (entry.type !== "message" || entry.message.role !== "toolResult" || entry.message.isError) continue;
    if (entry.message.toolName !== "TaskCreate" && entry.message.toolName !== "TaskUpdate") continue;
    const task = parseJsonRecord(contentTexts(entry.message.content).join(""))?.task;
    if (isRecord(task) && typeof task.id === "string") tasks.set(task.id, task as unknown as VisibleTask);
  }
  return [...tasks.values()];
}

function readText(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}

function firstName(...values: unknown[]): string | undefined {
  return values.map((value) => readText(value)?.trim()).find(Boolean);
}

function firstId(...values: unknown[]): string | undefined {
  return firstName(...values.map((value) => (typeof value === "number" ? String(value) : value)));
}

function readBlocks(value: unknown): string[] | undefined {
  if (!Array.isArray(value)) return undefined;
  const blocks = value.map((item) => String(item ?? "").trim()).filter(Boolean);
  return blocks.length > 0 ? blocks : undefined;
}
