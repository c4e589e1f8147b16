import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

interface PanelColumnProps extends ComponentProps<"div"> {
  /** "grow" takes the free space, "shrink" keeps its width. */
  variant: "grow" | "shrink";
  width?: number | string;
}

/** A column of the window's full height, from which nothing sticks out. */
export function PanelColumn({ variant, width, className, style, ...props }: PanelColumnProps) {
  return (
    <div
      className={classNames("h-full min-w-0 overflow-hidden", variant === "grow" ? "flex-1" : "shrink-0", className)}
      style={variant === "shrink" ? { width, ...style } : style}
      {...props}
    />
  );
}
