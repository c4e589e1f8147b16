// The tasks that a run shows to the person while it works. They live as long as the run.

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

export function createVisibleTaskList() {
  /** In the order of first creation. */
  const tasks = new Map<string, VisibleTask>();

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
    create: (input: TaskInput, toolCallId: string): VisibleTask =>
      store(firstId(input.id, input.taskId, input.task_id) ?? toolCallId, input),

    /** Creates the task when there is none of this id. */
    update(input: TaskInput): VisibleTask {
      const id = requireId(firstId(input.taskId, input.task_id, input.id));
      const task = store(id, input, tasks.get(id));
      const status = TASK_STATUSES.find((known) => known === input.status);
      if (status) task.status = status;
      return task;
    },

    /** Also a deleted one. */
    get(input: TaskInput): VisibleTask {
      const id = requireId(firstId(input.taskId, input.task_id, input.id));
      const task = tasks.get(id);
      if (!task) throw new Error(`任务不存在: ${id}`);
      return task;
    },

    list: (): VisibleTask[] => [...tasks.values()].filter((task) => task.status !== "deleted"),
  };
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
