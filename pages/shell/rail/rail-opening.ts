import { atom, useAtom } from "jotai";
import { directoryRailStateAtom } from "../../state/layout.ts";
import { frameLayoutAtom } from "../frame/frame-layout.ts";

/** Whether the panel was opened without enough space, so that it covers the session. */
export const railOverlayAtom = atom(false);

/** Whether the panel is visible. In a narrow window it may be expanded but hidden. */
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
