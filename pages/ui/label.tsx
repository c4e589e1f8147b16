import { Label as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

/** The name of a field. A double click on it selects no text. */
export function Label({ className, ...props }: ComponentProps<typeof Kit.Root>) {
  return <Kit.Root className={classNames("font-medium text-ink text-sm", className)} {...props} />;
}
