import { MessageSquareShare, Quote } from "lucide-react";
import { createPortal } from "react-dom";
import { uiCopy } from "../rules/ui-copy.ts";
import { Button } from "../ui/button.tsx";
import { classNames } from "../ui/class-names.ts";
import { FLOATING } from "../ui/menu-styles.ts";

interface SelectionActionPopoverProps {
  /** The point on which it stands, in the window. */
  x: number;
  y: number;
  onAddToAgent(): void;
  /** Absent where there is no chat beside the page. */
  onOpenChat?: () => void;
}

/** It stands above its point, and below the top bar also when the selection begins out of sight. */
const LOWEST_Y = 96;

/** Tells a press on the popover from one that begins a new selection. */
export const SELECTION_POPOVER = "[data-selection-action-popover]";

/** What can be done with a selected text. Pressing it leaves the focus and the selection alone. */
export function SelectionActionPopover({ x, y, onAddToAgent, onOpenChat }: SelectionActionPopoverProps) {
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: it keeps the selection
    <div
      data-selection-action-popover
      onMouseDown={(event) => event.preventDefault()}
      style={{ left: x, top: Math.max(y, LOWEST_Y) }}
      className={classNames(FLOATING, "fixed z-60 flex -translate-x-1/2 -translate-y-full animate-appear p-1")}
    >
      <Button variant="ghost" size="sm" className="px-2 text-ink" onClick={onAddToAgent}>
        <Quote />
        {uiCopy.quoteSelection}
      </Button>
      {onOpenChat && (
        <Button variant="ghost" size="sm" className="px-2 text-ink" onClick={onOpenChat}>
          <MessageSquareShare />
          打开右侧问答
        </Button>
      )}
    </div>,
    document.body,
  );
}
