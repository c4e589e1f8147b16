// A message about the result of an action, which screen readers announce when it appears. Without a text, nothing is
// rendered.
import { Check, CircleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { type Tone, toneStyles } from "./cards.tsx";
import { classNames } from "./class-names.ts";

interface LineProps {
  children?: ReactNode;
  className?: string;
}

export function StatusLine({ children, className }: LineProps) {
  if (!children) return null;
  return (
    <p role="status" className={classNames("wrap-anywhere select-text text-ink-soft", className)}>
      {children}
    </p>
  );
}

export function AlertLine({ children, className }: LineProps) {
  if (!children) return null;
  return (
    <p role="alert" className={classNames("wrap-anywhere select-text text-danger", className)}>
      {children}
    </p>
  );
}

interface MessageLineProps {
  tone?: Tone;
  children: ReactNode;
  action?: ReactNode;
}

/** Shows the message in a coloured box, for places where it could be overlooked. */
export function MessageLine({ tone = "danger", children, action }: MessageLineProps) {
  if (!children) return null;
  const Icon = tone === "success" ? Check : CircleAlert;
  return (
    <div
      role={tone === "danger" ? "alert" : "status"}
      className={classNames("flex items-start gap-2 rounded-md px-3 py-2", toneStyles(tone))}
    >
      <Icon aria-hidden className="mt-0.5 size-4 shrink-0" />
      <div className="wrap-anywhere min-w-0 flex-1 select-text whitespace-pre-wrap">{children}</div>
      {action}
    </div>
  );
}
