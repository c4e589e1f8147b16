import { MessageSquareShare, Quote } from "lucide-react";
import { createPortal } from "react-dom";
import { uiCopy } from "../rules/ui-copy.ts";
import { Button } from "../ui/button.tsx";
import { classNames } from "../ui/class-names.ts";
import { FLOATING } from "../ui/menu-styles.ts";

interface SelectionActionPopoverProps {
  /** The position in the window below the popover. */
  x: number;
  y: number;
  onAddToAgent(): void;
  /** Undefined if there is no chat next to the page. */
  onOpenChat?: () => void;
}

/**
 * The popover is shown above its position, but never under the top bar, even if the selection starts outside the
 * visible area.
 */
const LOWEST_Y = 96;

/** Matches the popover. A click on it must not clear the selection. */
export const SELECTION_POPOVER = "[data-selection-action-popover]";

/** The actions for a selected text. Clicking them keeps the focus and the selection. */
export function SelectionActionPopover({ x, y, onAddToAgent, onOpenChat }: SelectionActionPopoverProps) {
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the handler only keeps the selection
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
