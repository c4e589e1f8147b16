import "./spinner.css";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

const CUBES = Array.from({ length: 9 }, (_, index) => index);

/** Says that something is under way; the text beside it says what. */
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

/** The same where no text says it. It is as large as the text around it. */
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
