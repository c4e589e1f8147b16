import { atom, useAtom } from "jotai";
import { directoryRailStateAtom } from "../../state/layout.ts";
import { frameLayoutAtom } from "../frame/frame-layout.ts";

/** The rail was opened where there is no room for it, and lies over the session. */
export const railOverlayAtom = atom(false);

/** Whether the rail is seen to be open: one that is expanded, but folded by a narrow window, counts as closed. */
const railOpenAtom = atom(
  (get) => {
    const { rail } = get(frameLayoutAtom);
    return rail && (!rail.collapsed || get(railOverlayAtom));
  },
  (get, set, isOpen: boolean) => {
    const { rail } = get(frameLayoutAtom);
    set(directoryRailStateAtom, { expanded: isOpen });
    set(railOverlayAtom, isOpen && rail !== false && rail.narrow);
  },
);

export const useRailOpening = () => useAtom(railOpenAtom);
