const MARGIN = 8;
const GAP = 4;

/** Puts a floating box above the caret, or below it where there is no room above. */
export function placeAtCaret(box: HTMLElement, caret: DOMRect | null): void {
  if (!caret) return;
  const { offsetWidth: width, offsetHeight: height } = box;
  const left = Math.max(MARGIN, Math.min(caret.left, window.innerWidth - width - MARGIN));
  const top = caret.top >= height + GAP ? caret.top - height - GAP : caret.bottom + GAP;
  Object.assign(box.style, { left: `${left}px`, top: `${top}px` });
}
