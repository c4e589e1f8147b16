import type { LucideIcon } from "lucide-react";
import { Button, type ButtonProps } from "../ui/button.tsx";
import { classNames } from "../ui/class-names.ts";
import { Tooltip } from "../ui/tooltip.tsx";

interface ToolButtonProps extends ButtonProps {
  label: string;
  icon: LucideIcon;
  /** Shown instead of the label. */
  tooltip?: string;
  /** Whether the option is enabled. */
  isActive?: boolean;
}

/** An icon button in a chat's header or input. Its tooltip is hidden while its menu is open. */
export function ToolButton({ label, icon: Icon, tooltip = label, isActive, className, ...props }: ToolButtonProps) {
  return (
    <Tooltip content={tooltip} className={classNames(props["aria-expanded"] && "hidden")}>
      <Button
        variant="ghost"
        size="icon-sm"
        aria-label={label}
        className={classNames(isActive && "text-accent hover:text-accent [&_svg]:stroke-[2.5]", className)}
        {...props}
      >
        <Icon aria-hidden />
      </Button>
    </Tooltip>
  );
}
