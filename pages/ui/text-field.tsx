import type { ComponentProps, KeyboardEvent } from "react";
import { classNames } from "./class-names.ts";

const FIELD = [
  "no-drag w-full rounded-md border border-line bg-raised text-sm text-ink placeholder:text-ink-soft",
  "transition-[border-color,opacity] hover:border-ink-soft/40 focus-visible:border-accent focus-visible:outline-1",
  "focus-visible:outline-offset-0 disabled:pointer-events-none disabled:opacity-50",
];

export function TextField({ className, onKeyDown, ...props }: ComponentProps<"input">) {
  const onKey = (event: KeyboardEvent<HTMLInputElement>) => {
    // The Enter that accepts a word of an input method must not send the form around the field.
    if (event.key === "Enter" && event.nativeEvent.isComposing) event.preventDefault();
    onKeyDown?.(event);
  };
  return <input className={classNames(FIELD, "h-9 px-3", className)} onKeyDown={onKey} {...props} />;
}

export function TextArea({ className, ...props }: ComponentProps<"textarea">) {
  return <textarea className={classNames(FIELD, "min-h-15 px-3 py-2", className)} {...props} />;
}
