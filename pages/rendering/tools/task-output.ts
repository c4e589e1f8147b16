// Reads the results of the task tools, which are JSON or text: one task with its details, or a list of tasks.
import { isRecord } from "@velmora/shared/utils/is-record.ts";
import { parseJson } from "@velmora/shared/utils/parse-json.ts";
import { firstPresent, type ToolInput } from "./tool-input.ts";

export interface TaskDetails {
  id?: string;
  subject?: string;
  status?: string;
  description?: string;
  /** References such as "#12". */
  blocks: string[];
}

export interface TaskListEntry {
  id: string;
  subject: string;
  status: string;
}

function readField(record: ToolInput, ...keys: string[]): string | undefined {
  const value = firstPresent(record, keys);
  return typeof value === "string" || typeof value === "number" ? String(value) : undefined;
}

const linesOf = (text: string) =>
  text
    .split("\n")
    .map((line) => line.trim())
    .filter(Boolean);

export function parseTaskDetailsResult(text: string): TaskDetails | null {
  const value = parseJson(text.trim());
  if (typeof value !== "object" || value === null) return parseTaskLines(text);
  const record = (isRecord(value) && isRecord(value.task) ? value.task : value) as ToolInput;
  return {
    id: readField(record, "id", "taskId"),
    subject: readField(record, "subject", "title", "name"),
    status: readField(record, "status"),
    description: readField(record, "description"),
    blocks: normalizeTaskBlocks(firstPresent(record, ["blocks", "blockIds", "block_ids"])),
  };
}

function parseTaskLines(text: string): TaskDetails | null {
  const details: TaskDetails = { blocks: [] };
  for (const line of linesOf(text)) {
    const task = /^task\s*#?([^:\s]+)\s*:?\s*(.*)$/i.exec(line);
    const [, key = "", value = ""] = /^([a-z][a-z _-]*):\s*(.*)$/i.exec(line) ?? [];
    const name = key.trim().toLowerCase();
    if (task) {
      details.id = task[1];
      if (task[2]) details.subject = task[2];
    } else if (name === "status" || name === "description") {
      details[name] = value;
    } else if (name === "blocks") {
      details.blocks = normalizeTaskBlocks(value);
    }
  }
  const { id, subject, status, description, blocks } = details;
  return id || subject || status || description || blocks.length > 0 ? details : null;
}

const NO_BLOCKS = ["none", "null", "undefined", "n/a", "无", "暂无"];

export function normalizeTaskBlocks(value: unknown): string[] {
  const mark = (reference: string) => (reference.startsWith("#") ? reference : `#${reference}`);
  if (Array.isArray(value)) {
    return value
      .map((entry) => String(entry).trim())
      .filter(Boolean)
      .map(mark);
  }
  if (typeof value === "number") return [`#${value}`];
  if (typeof value !== "string" || NO_BLOCKS.includes(value.trim().toLowerCase())) return [];
  return (value.match(/#?[\w.-]+/g) ?? []).map(mark);
}

export function parseTaskListResult(text: string): TaskListEntry[] | null {
  const value = parseJson(text.trim());
  const list = isRecord(value) ? value.tasks : value;
  const entries = (Array.isArray(list) ? list.filter(isRecord) : []).flatMap((entry): TaskListEntry[] => {
    const id = readField(entry, "id", "taskId", "task_id");
    const subject = readField(entry, "subject", "title", "name", "description");
    return id && subject ? [{ id, subject, status: readField(entry, "status") || "pending" }] : [];
  });
  if (entries.length > 0) return entries;
  const written = linesOf(text).flatMap((line): TaskListEntry[] => {
    const [, id, status, subject] = /^#?([\w.-]+)\s+\[([\w-]+)\]\s+(.+)$/.exec(line) ?? [];
    return id ? [{ id, status: status!, subject: subject! }] : [];
  });
  return written.length > 0 ? written : null;
}

const STATUS_LABELS = new Map([
  ["in_progress", "进行中"],
  ["completed", "已完成"],
  ["blocked", "已阻塞"],
  ["deleted", "已删除"],
  ["cancelled", "已取消"],
  ["error", "出错"],
  ["pending", "待处理"],
]);

export function getTaskStatusLabel(status: string | undefined): string {
  return status ? (STATUS_LABELS.get(status) ?? status) : "未知状态";
}
