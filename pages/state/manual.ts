// The state of the manual: the current position, and whether it is open or minimised to a button in the top bar.
import { atom } from "jotai";

export interface ManualJump {
  chapter: number;
  actionLabel?: string;
  /** Increases with every jump and every time the manual is minimised. */
  pulseId: number;
}

export type ManualOrigin = "center" | "pill";

export const manualChapterAtom = atom(0);
/** By chapter. */
export const manualScrollPositionsAtom = atom<Record<number, number>>({});
/** The position to return to. The button in the top bar is shown while this isn't null. */
export const manualJumpAtom = atom<ManualJump | null>(null);
export const manualOverlayOpenAtom = atom(false);
/** Where the animation for opening and closing starts and ends. */
export const manualOverlayOriginAtom = atom<ManualOrigin>("center");
export const manualMorphActiveAtom = atom(false);
export const manualPillLandingCountAtom = atom(0);
export const manualPillHintShownAtom = atom(false);

/** Both change together, because changing only the origin would start an animation of the open manual. */
export const showManualOverlayAtom = atom(null, (get, set, isOpen: boolean) => {
  set(manualOverlayOriginAtom, get(manualJumpAtom) ? "pill" : "center");
  set(manualOverlayOpenAtom, isOpen);
});

export const openManualAtom = atom(null, (_get, set) => set(showManualOverlayAtom, true));

export const markManualReturnAtom = atom(null, (get, set, actionLabel?: string) => {
  const pulseId = (get(manualJumpAtom)?.pulseId ?? 0) + 1;
  set(manualJumpAtom, { chapter: get(manualChapterAtom), actionLabel, pulseId });
});
