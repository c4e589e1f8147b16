// A sentence that tells how something went, and is read aloud when it appears. Without a text there is no line.
import type { ReactNode } from "react";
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
