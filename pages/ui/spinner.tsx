import "./spinner.css";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

const CUBES = Array.from({ length: 9 }, (_, index) => index);

/** Shows that something is in progress, next to a text that describes it. */
export function Spinner({ className }: { className?: string }) {
  return (
    <span aria-hidden className={classNames("spinner size-4 shrink-0", className)}>
      {CUBES.map((cube) => (
        <i key={cube} />
      ))}
    </span>
  );
}

const TEXT_SIZES = { sm: "text-xs", default: "text-base", lg: "text-xl" };

export interface LoadingSpinnerProps extends ComponentProps<"span"> {
  size?: keyof typeof TEXT_SIZES;
}

/** A spinner without a text next to it. By default, it has the size of the surrounding text. */
export function LoadingSpinner({ size = "default", className, ...props }: LoadingSpinnerProps) {
  return (
    <span
      role="status"
      aria-label="加载中"
      className={classNames("inline-flex", TEXT_SIZES[size], className)}
      {...props}
    >
      <Spinner className="size-[1em]" />
    </span>
  );
}
