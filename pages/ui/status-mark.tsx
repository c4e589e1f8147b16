import { Check, Pause, X } from "lucide-react";
import { classNames } from "./class-names.ts";

export type Status = "running" | "blocked" | "completed" | "failed" | "idle";

export const STATUS_LABELS: Record<Status, string> = {
  running: "工作进行中",
  blocked: "工作等你确认",
  completed: "工作已完成",
  failed: "工作出错了",
  idle: "工作当前未运行",
};

interface StatusMarkProps {
  status: Status;
  /** Whether an idle session was paused or interrupted before it was done. */
  isUnfinished?: boolean;
  className?: string;
}

/** The status of a session. Each status has its own shape and colour. */
export function StatusMark({ status, isUnfinished = false, className }: StatusMarkProps) {
  const canGoOn = status === "idle" && isUnfinished;
  return (
    <span
      role="img"
      aria-label={STATUS_LABELS[status]}
      title={canGoOn ? "还没有做完，打开后可以继续" : undefined}
      data-status={status}
      className={classNames("grid size-4 shrink-0 place-items-center", className)}
    >
      {status === "running" && <i className="size-2.5 animate-breathe rounded-full border-[2.5px] border-running" />}
      {status === "blocked" && <i className="size-2 rotate-45 rounded-[1.5px] bg-waiting" />}
      {status === "completed" && <Check className="size-3.5 text-done" strokeWidth={3} />}
      {status === "failed" && <X className="size-3.5 text-danger" strokeWidth={3} />}
      {canGoOn && <Pause className="size-3 fill-current text-waiting" strokeWidth={0} />}
      {status === "idle" && !canGoOn && <i className="size-1 rounded-full bg-ink-soft/45" />}
    </span>
  );
}
