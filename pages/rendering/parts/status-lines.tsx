// Small signs for the state of a reply: the model is thinking, the text is growing, or it was stopped.
import "./parts.css";
import { type ReactNode, useEffect, useState } from "react";
import { classNames } from "../../ui/class-names.ts";
import { ElapsedSpinner } from "./elapsed-spinner.tsx";

export function ThinkingIndicator({ startedAt }: { startedAt?: number }) {
  return <ElapsedSpinner label="正在思考..." size="sm" showElapsed={startedAt ?? true} />;
}

/** Shown while the model's provider is busy, with the time until the next attempt. */
export function BusyNotice({ message, until }: { message: string; until: number }) {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const ticking = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(ticking);
  }, []);
  const seconds = Math.ceil((until - now) / 1000);
  return (
    <p role="status" className="text-ink-soft text-sm leading-6">
      {message}
      <span aria-live="off" className="tabular-nums">
        {seconds > 0 ? `${seconds} 秒后自动继续。` : "正在继续…"}
      </span>
    </p>
  );
}

export function StoppedNotice() {
  return (
    <p data-ending="" className="flex items-center gap-2 text-ink-soft text-xs">
      <span aria-hidden className="size-1.5 rounded-full bg-ink-soft/50" />
      已停止生成
    </p>
  );
}

/** Shown after the text of a reply that is still being written. */
export function StreamingCursor() {
  return <span aria-hidden className="ml-1 inline-block size-2 animate-breathe rounded-full bg-accent align-middle" />;
}

interface ShimmerTextProps {
  active?: boolean;
  className?: string;
  children: ReactNode;
}

/** The text has a shimmering effect while something is in progress. */
export function ShimmerText({ active = false, className, children }: ShimmerTextProps) {
  return <span className={classNames(active && "shimmer", className)}>{children}</span>;
}
