import type { MouseEvent } from "react";

/**
 * For an element whose buttons act on what lies there now. When that makes way for the next thing, the second half of a double click
 * would act on something that nobody has looked at.
 */
export const SINGLE_CLICKS = {
  onClickCapture(event: MouseEvent) {
    // A dialog that was opened from here only seems to lie within.
    if (event.detail > 1 && event.currentTarget.contains(event.target as Node)) event.stopPropagation();
  },
};
