import type { PointerEvent } from "react";

/**
 * For the entries of menus. Letting go of the mouse button that has opened a context menu must not choose the entry that
 * has appeared under the pointer. On macOS, Ctrl and the left button open one, too.
 */
export function ignoreOpeningClick(event: PointerEvent): void {
  if (event.button === 2 || event.ctrlKey) event.preventDefault();
}
