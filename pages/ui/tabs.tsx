import { Tabs as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";

export const Tabs = Kit.Root;
export const TabsContent = Kit.Content;

export function TabsList({ className, ...props }: ComponentProps<typeof Kit.List>) {
  return <Kit.List className={classNames("inline-flex gap-0.5 rounded-md bg-hover p-0.5", className)} {...props} />;
}

export function TabsTrigger({ className, ...props }: ComponentProps<typeof Kit.Trigger>) {
  return (
    <Kit.Trigger
      className={classNames(
        "no-drag inline-flex h-7 items-center justify-center gap-1.5 whitespace-nowrap rounded px-3 text-ink-soft text-sm",
        "transition-colors hover:text-ink disabled:pointer-events-none disabled:opacity-50",
        "data-[state=active]:bg-raised data-[state=active]:text-ink data-[state=active]:shadow-xs",
        className,
      )}
      {...props}
    />
  );
}
