import type { KeyboardEvent, MouseEvent } from "react";

/**
 * For an element whose content may change after a click, such as a list of requests. The second click of a double click
 * is ignored, because it would affect something that the person hasn't seen yet. So is Enter while it is held down, which
 * would delete one row after the other.
 */
export const SINGLE_CLICKS = {
  onClickCapture(event: MouseEvent) {
    // React also passes on events from dialogs that were opened from here. Those aren't affected.
    if (event.detail > 1 && event.currentTarget.contains(event.target as Node)) event.stopPropagation();
  },
  onKeyDownCapture(event: KeyboardEvent) {
    if (event.repeat && event.key === "Enter" && (event.target as Element).closest("button")) event.preventDefault();
  },
};
