import { Tooltip as Kit } from "radix-ui";
import type { ComponentProps, ReactElement, ReactNode } from "react";
import { classNames } from "./class-names.ts";

/** Used once around all pages of a window. After one tooltip was shown, the next ones open without a delay. */
export const TooltipProvider = Kit.Provider;

interface TooltipProps extends Pick<ComponentProps<typeof Kit.Content>, "side" | "align" | "sideOffset"> {
  content: ReactNode;
  /** The control. It keeps its own accessible name. */
  children: ReactElement;
  className?: string;
}

/** A short text next to a control. It closes as soon as the pointer leaves the control. */
export function Tooltip({ content, children, className, sideOffset = 6, ...place }: TooltipProps) {
  return (
    <Kit.Root disableHoverableContent>
      <Kit.Trigger asChild>{children}</Kit.Trigger>
      <Kit.Portal>
        <Kit.Content
          sideOffset={sideOffset}
          collisionPadding={8}
          className={classNames(
            "pointer-events-none z-110 max-w-72 break-words rounded-md bg-ink px-2 py-1 text-page text-xs",
            "data-[state=closed]:animate-vanish data-[state=delayed-open]:animate-appear",
            className,
          )}
          {...place}
        >
          {content}
        </Kit.Content>
      </Kit.Portal>
    </Kit.Root>
  );
}
