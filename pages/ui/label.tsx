import { Label as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

/** The label of a field. Unlike a plain `<label>`, a double click on it doesn't select text. */
export function Label({ className, ...props }: ComponentProps<typeof Kit.Root>) {
  return <Kit.Root className={classNames("font-medium text-ink text-sm", className)} {...props} />;
}
