import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

interface PanelColumnProps extends ComponentProps<"div"> {
  /** "grow" uses the available space, and "shrink" keeps its width. */
  variant: "grow" | "shrink";
  width?: number | string;
}

/** A column with the full height of the window. Its content is clipped. */
export function PanelColumn({ variant, width, className, style, ...props }: PanelColumnProps) {
  return (
    <div
      className={classNames("h-full min-w-0 overflow-hidden", variant === "grow" ? "flex-1" : "shrink-0", className)}
      style={variant === "shrink" ? { width, ...style } : style}
      {...props}
    />
  );
}
