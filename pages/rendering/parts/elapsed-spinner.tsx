import { useEffect, useState } from "react";
import { formatCounter } from "../../rules/elapsed-time.ts";
import { classNames } from "../../ui/class-names.ts";
import { LoadingSpinner, type LoadingSpinnerProps } from "../../ui/spinner.tsx";

interface ElapsedSpinnerProps {
  label?: string;
  animated?: boolean;
  /**
   * With `true`, the time is counted from the first rendering, with a number from that time (in epoch milliseconds).
   */
  showElapsed?: boolean | number;
  size?: LoadingSpinnerProps["size"];
  spinnerClassName?: string;
}

export function ElapsedSpinner(props: ElapsedSpinnerProps) {
  const { label, animated = true, showElapsed = false, size, spinnerClassName } = props;
  return (
    <span className="inline-flex items-center gap-2 text-ink-soft text-xs">
      {animated ? (
        <LoadingSpinner size={size} className={spinnerClassName} />
      ) : (
        <span className={spinnerClassName}>●</span>
      )}
      {label}
      <ElapsedTime since={showElapsed} />
    </span>
  );
}

const TICK_MS = 100;
const SHOWN_AFTER_MS = 1000;

/** Has its own timer, so that only the time is rendered again. */
export function ElapsedTime({ since, className }: { since: boolean | number; className?: string }) {
  const [firstShown, setFirstShown] = useState<number>();
  const [now, setNow] = useState(Date.now);
  const isCounting = since !== false;
  useEffect(() => {
    if (!isCounting) return;
    setFirstShown((known) => known ?? Date.now());
    const timer = setInterval(() => setNow(Date.now()), TICK_MS);
    return () => clearInterval(timer);
  }, [isCounting]);
  const elapsed = now - (typeof since === "number" ? since : (firstShown ?? now));
  if (!isCounting || elapsed < SHOWN_AFTER_MS) return null;
  return <span className={classNames("tabular-nums", className)}>({formatCounter(elapsed)})</span>;
}
