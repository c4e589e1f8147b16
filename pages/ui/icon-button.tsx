import type { LucideIcon } from "lucide-react";
import { Button, type ButtonProps } from "./button.tsx";
import { classNames } from "./class-names.ts";

/** A small button with an icon. The label is used as its accessible name and its tooltip. */
export function IconButton({
  label,
  icon: Icon,
  className,
  ...props
}: ButtonProps & { label: string; icon: LucideIcon }) {
  return (
    <Button
      variant="ghost"
      size="icon-sm"
      title={label}
      aria-label={label}
      className={classNames("aria-pressed:bg-hover aria-pressed:text-accent", className)}
      {...props}
    >
      <Icon aria-hidden />
    </Button>
  );
}

export function ToolbarDivider() {
  return <span aria-hidden className="mx-0.5 h-4 w-px shrink-0 bg-line" />;
}
