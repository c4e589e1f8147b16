import { atom, useAtom, useSetAtom } from "jotai";
import { projectRailStateAtom } from "../../state/layout.ts";
import { useFrameLayout } from "../frame/use-frame-layout.ts";

/** The rail was opened where there is no room for it, and lies over the work. */
export const railOverlayAtom = atom(false);

/** Goes by what is seen: an expanded rail that a narrow window has folded counts as closed. */
export function useRailOpening(): [isOpen: boolean, setOpen: (isOpen: boolean) => void] {
  const { rail } = useFrameLayout();
  const setRail = useSetAtom(projectRailStateAtom);
  const [overlay, setOverlay] = useAtom(railOverlayAtom);
  const setOpen = (expanded: boolean) => {
    setRail({ expanded });
    setOverlay(expanded && rail !== false && rail.narrow);
  };
  return [rail && (!rail.collapsed || overlay), setOpen];
}
