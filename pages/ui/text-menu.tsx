// A context menu for small elements that occur many times in a long text. Radix menus listen to every key press on the
// page, even while they are closed, so hundreds of them would slow down typing. Therefore this one is only created when
// it is first opened.
import { Slot } from "radix-ui";
import { type ComponentProps, type MouseEvent, type ReactElement, type ReactNode, useRef, useState } from "react";
import { createPortal } from "react-dom";
import { DropdownMenu, DropdownMenuContent, DropdownMenuTrigger } from "./dropdown-menu.tsx";
import { isFocusFree } from "./focus-return.ts";

interface TextMenuProps extends Omit<ComponentProps<typeof Slot.Root>, "onContextMenu"> {
  /** The items, as for a dropdown menu. */
  items: ReactNode;
  /** The element with the context menu. */
  children: ReactElement;
}

export function TextMenu({ items, children, ...props }: TextMenuProps) {
  const [isOpen, setIsOpen] = useState(false);
  const [place, setPlace] = useState<{ left: number; top: number }>();
  const opener = useRef<HTMLElement | null>(null);
  const open = (event: MouseEvent<HTMLElement>) => {
    event.preventDefault();
    opener.current = event.currentTarget;
    setPlace({ left: event.clientX, top: event.clientY });
    setIsOpen(true);
  };
  return (
    <>
      <Slot.Root {...props} onContextMenu={open}>
        {children}
      </Slot.Root>
      {place && (
        <DropdownMenu open={isOpen} onOpenChange={setIsOpen}>
          {createPortal(
            <DropdownMenuTrigger asChild>
              <span aria-hidden className="pointer-events-none fixed" style={place} />
            </DropdownMenuTrigger>,
            document.body,
          )}
          <DropdownMenuContent
            side="right"
            align="start"
            sideOffset={2}
            onCloseAutoFocus={(event) => {
              event.preventDefault();
              if (isFocusFree()) opener.current?.focus();
            }}
          >
            {items}
          </DropdownMenuContent>
        </DropdownMenu>
      )}
    </>
  );
}
