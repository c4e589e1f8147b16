import { Check, X } from "lucide-react";
import { classNames } from "./class-names.ts";

export type WorkStatus = "running" | "blocked" | "completed" | "failed" | "idle";

export const WORK_STATUS_LABELS: Record<WorkStatus, string> = {
  running: "工作进行中",
  blocked: "工作等你确认",
  completed: "工作已完成",
  failed: "工作出错了",
  idle: "工作当前未运行",
};

/** How a work stands. Each status has a shape of its own beside its colour. */
export function StatusMark({ status, className }: { status: WorkStatus; className?: string }) {
  return (
    <span
      role="img"
      aria-label={WORK_STATUS_LABELS[status]}
      data-status={status}
      className={classNames("grid size-4 shrink-0 place-items-center", className)}
    >
      {status === "running" && <i className="size-2.5 animate-breathe rounded-full border-[2.5px] border-running" />}
      {status === "blocked" && <i className="size-2 rotate-45 rounded-[1.5px] bg-waiting" />}
      {status === "completed" && <Check className="size-3.5 text-done" strokeWidth={3} />}
      {status === "failed" && <X className="size-3.5 text-danger" strokeWidth={3} />}
      {status === "idle" && <i className="size-1 rounded-full bg-ink-soft/45" />}
    </span>
  );
}
