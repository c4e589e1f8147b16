// The kit keeps all notices open while the pointer is on one. It doesn't hear of the pointer's leaving when that notice has
// gone under it, as after a press of its button, and would keep the others for good.
import { useWindowEvent } from "../ui/window-event.ts";

/** Lets the notices go as soon as the pointer is seen elsewhere. */
export function useNoticeRelease(): void {
  useWindowEvent("pointerover", ({ target }) => {
    const list = document.querySelector("[data-sonner-toaster]");
    if (!list?.querySelector("[data-expanded=true]") || (target instanceof Node && list.contains(target))) return;
    // For the kit, this ends the visit.
    list.dispatchEvent(new DragEvent("dragend", { bubbles: true }));
  });
}
