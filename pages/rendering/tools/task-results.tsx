import { CircleCheck, CircleX, Clock, FileText, Link2, ListTodo, LoaderCircle, type LucideIcon } from "lucide-react";
import { classNames } from "../../ui/class-names.ts";
import { KeyValueResultView } from "./key-value-result.tsx";
import type { ToolResultProps } from "./result-blocks.tsx";
import { getTaskStatusLabel, parseTaskDetailsResult, parseTaskListResult } from "./task-output.ts";

export interface TaskStatusStyle {
  label: string;
  /** Classes for the colours of the text and the background. */
  colour: string;
  icon: LucideIcon;
}

const STYLES = new Map<string, Omit<TaskStatusStyle, "label">>([
  ["in_progress", { colour: "bg-running/12 text-running", icon: LoaderCircle }],
  ["completed", { colour: "bg-done/12 text-done", icon: CircleCheck }],
  ["blocked", { colour: "bg-waiting/12 text-waiting", icon: Clock }],
  ["cancelled", { colour: "bg-danger/12 text-danger", icon: CircleX }],
  ["error", { colour: "bg-danger/12 text-danger", icon: CircleX }],
  ["deleted", { colour: "bg-danger/12 text-danger", icon: CircleX }],
]);

export function getTaskStatusBadge(status: string | undefined): TaskStatusStyle {
  const style = STYLES.get(status ?? "") ?? { colour: "bg-ink-soft/12 text-ink-soft", icon: Clock };
  return { label: getTaskStatusLabel(status), ...style };
}

function StatusPill({ status, isPulsing = false }: { status: string | undefined; isPulsing?: boolean }) {
  const { label, colour, icon: Icon } = getTaskStatusBadge(status);
  return (
    <span
      className={classNames(
        "inline-flex shrink-0 items-center gap-1 rounded-full px-2 py-0.5 text-[11px] leading-4",
        colour,
      )}
    >
      <Icon aria-hidden className={classNames("size-3", isPulsing && "animate-breathe")} />
      {label}
    </span>
  );
}

function Reference({ children }: { children: string }) {
  return (
    <span className="shrink-0 rounded bg-hover px-1.5 font-mono text-[11px] text-ink-soft leading-5">{children}</span>
  );
}

const CARD = "select-text rounded-lg border border-line bg-raised px-3.5 py-3";

export function TaskDetailsResultView(props: ToolResultProps) {
  const task = props.isError ? null : parseTaskDetailsResult(props.result);
  if (!task) return <KeyValueResultView {...props} />;
  const { id, subject, description, status, blocks } = task;
  return (
    <div className={CARD}>
      <div className="flex items-center gap-2">
        {id && <Reference>{`#${id}`}</Reference>}
        <h4 className="min-w-0 flex-1 truncate font-medium text-sm">{subject || "任务详情"}</h4>
        <StatusPill status={status} />
      </div>
      {description && <p className="mt-1.5 whitespace-pre-wrap text-ink-soft text-xs">{description}</p>}
      {blocks.length > 0 && (
        <p className="mt-2 flex flex-wrap items-center gap-1.5 text-ink-soft text-xs">
          <Link2 aria-hidden className="size-3.5" />
          关联块
          {blocks.map((block, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a reference may occur twice
            <Reference key={index}>{block}</Reference>
          ))}
        </p>
      )}
      {!description && blocks.length === 0 && (
        <p className="mt-2 flex items-center gap-1.5 text-ink-soft text-xs">
          <FileText aria-hidden className="size-3.5" />
          没有更多任务详情
        </p>
      )}
    </div>
  );
}

export function TaskListResultView(props: ToolResultProps) {
  const tasks = props.isError ? null : parseTaskListResult(props.result);
  if (!tasks) return <KeyValueResultView {...props} />;
  const done = tasks.filter(({ status }) => status === "completed").length;
  return (
    <div className={CARD}>
      <h4 className="flex items-center gap-1.5 text-ink-soft text-xs">
        <ListTodo aria-hidden className="size-3.5" />
        任务状态
        <span className="tabular-nums">{`${done}/${tasks.length}`}</span>
      </h4>
      <ul className="mt-1.5 flex flex-col gap-1">
        {tasks.map(({ id, status, subject }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the ids may not be unique
          <li key={index} className="flex items-center gap-2 text-sm">
            <Reference>{`#${id}`}</Reference>
            <StatusPill status={status} isPulsing={status === "in_progress"} />
            <span className={classNames("truncate", status === "completed" && "text-ink-soft line-through")}>
              {subject}
            </span>
          </li>
        ))}
      </ul>
    </div>
  );
}
