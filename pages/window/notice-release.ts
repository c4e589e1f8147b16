// Sonner keeps all notices open while the pointer is on one. If that notice is removed under the pointer, for example
// after a click on its button, Sonner doesn't notice when the pointer leaves, and would never close the others.
import { useWindowEvent } from "../ui/window-event.ts";

/** Lets the notices close as soon as the pointer is elsewhere. */
export function useNoticeRelease(): void {
  useWindowEvent("pointerover", ({ target }) => {
    const list = document.querySelector("[data-sonner-toaster]");
    if (!list?.querySelector("[data-expanded=true]") || (target instanceof Node && list.contains(target))) return;
    // Sonner treats this event like the pointer leaving.
    list.dispatchEvent(new DragEvent("dragend", { bubbles: true }));
  });
}
