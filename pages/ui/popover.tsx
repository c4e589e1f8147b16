import { Popover as Kit } from "radix-ui";
import type { ComponentProps } from "react";
import { classNames } from "./class-names.ts";
import { unlessFocusTaken } from "./focus-return.ts";
import { FLOATING } from "./menu-styles.ts";

export const Popover = Kit.Root;
export const PopoverTrigger = Kit.Trigger;
export const PopoverClose = Kit.Close;

export function PopoverContent({ className, sideOffset = 6, ...props }: ComponentProps<typeof Kit.Content>) {
  return (
    <Kit.Portal>
      <Kit.Content
        sideOffset={sideOffset}
        collisionPadding={8}
        className={classNames(
          FLOATING,
          "z-50 max-h-(--radix-popover-content-available-height) w-72 overflow-y-auto p-2",
          className,
        )}
        {...props}
        onCloseAutoFocus={unlessFocusTaken(props.onCloseAutoFocus)}
      />
    </Kit.Portal>
  );
}
