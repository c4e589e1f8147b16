import type { MouseEvent } from "react";

/**
 * For an element whose content may change after a click, such as a list of requests. The second click of a double click
 * is ignored, because it would affect something that the person hasn't seen yet.
 */
export const SINGLE_CLICKS = {
  onClickCapture(event: MouseEvent) {
    // React also passes on events from dialogs that were opened from here. Those aren't affected.
    if (event.detail > 1 && event.currentTarget.contains(event.target as Node)) event.stopPropagation();
  },
};
