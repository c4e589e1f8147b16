import type { ComponentProps, KeyboardEventHandler } from "react";
import { classNames } from "./class-names.ts";

const FIELD = [
  "no-drag w-full rounded-md border border-line bg-raised text-sm text-ink placeholder:text-ink-soft",
  "transition-[border-color,opacity] hover:border-ink-soft/40 focus-visible:border-accent focus-visible:outline-1",
  "focus-visible:outline-offset-0 disabled:pointer-events-none disabled:opacity-50",
];

export function TextField({ className, onKeyDown, ...props }: ComponentProps<"input">) {
  return (
    <input className={classNames(FIELD, "h-9 px-3", className)} onKeyDown={withoutAccepting(onKeyDown)} {...props} />
  );
}

export function TextArea({ className, onKeyDown, ...props }: ComponentProps<"textarea">) {
  return (
    <textarea
      className={classNames(FIELD, "min-h-15 px-3 py-2", className)}
      onKeyDown={withoutAccepting(onKeyDown)}
      {...props}
    />
  );
}

/** During text composition, Enter must neither submit the surrounding form nor start a new line. */
function withoutAccepting<Field>(onKeyDown: KeyboardEventHandler<Field> | undefined): KeyboardEventHandler<Field> {
  return (event) => {
    if (event.key === "Enter" && event.nativeEvent.isComposing) event.preventDefault();
    onKeyDown?.(event);
  };
}
