// Small signs of how a reply stands: it is being thought about, it grows, or it was stopped.
import "./parts.css";
import type { ReactNode } from "react";
import { classNames } from "../../ui/class-names.ts";
import { ElapsedSpinner } from "./elapsed-spinner.tsx";

export function ThinkingIndicator({ startedAt }: { startedAt?: number }) {
  return <ElapsedSpinner label="正在思考..." size="sm" showElapsed={startedAt ?? true} />;
}

export function StoppedNotice() {
  return (
    <p className="flex items-center gap-2 text-ink-soft text-xs">
      <span aria-hidden className="size-1.5 rounded-full bg-ink-soft/50" />
      已停止生成
    </p>
  );
}

/** Behind the last text of a reply that is still being written. */
export function StreamingCursor() {
  return <span aria-hidden className="ml-1 inline-block size-2 animate-breathe rounded-full bg-accent align-middle" />;
}

interface ShimmerTextProps {
  active?: boolean;
  className?: string;
  children: ReactNode;
}

/** A light runs over the text while something is under way. */
export function ShimmerText({ active = false, className, children }: ShimmerTextProps) {
  return <span className={classNames(active && "shimmer", className)}>{children}</span>;
}
