// Where the person is in the manual, and where the manual is: over the window, or docked as a pill in the top bar.
import { atom } from "jotai";

export interface ManualJump {
  chapter: number;
  actionLabel?: string;
  /** Grows by one with every jump and every docking. */
  pulseId: number;
}

export type ManualOrigin = "center" | "pill";

export const manualChapterAtom = atom(0);
/** By chapter. */
export const manualScrollPositionsAtom = atom<Record<number, number>>({});
/** The point to return to. The pill shows while there is one. */
export const manualJumpAtom = atom<ManualJump | null>(null);
export const manualOverlayOpenAtom = atom(false);
/** Where the overlay opens from and closes to. */
export const manualOverlayOriginAtom = atom<ManualOrigin>("center");
export const manualMorphActiveAtom = atom(false);
export const manualPillLandingCountAtom = atom(0);
export const manualPillHintShownAtom = atom(false);

/** Both change as one: a lone change of the origin would start a morph on the open panel. */
export const showManualOverlayAtom = atom(null, (get, set, isOpen: boolean) => {
  set(manualOverlayOriginAtom, get(manualJumpAtom) ? "pill" : "center");
  set(manualOverlayOpenAtom, isOpen);
});

export const openManualAtom = atom(null, (_get, set) => set(showManualOverlayAtom, true));

export const markManualReturnAtom = atom(null, (get, set, actionLabel?: string) => {
  const pulseId = (get(manualJumpAtom)?.pulseId ?? 0) + 1;
  set(manualJumpAtom, { chapter: get(manualChapterAtom), actionLabel, pulseId });
});
