const MARGIN = 8;
const GAP = 4;

/**
 * Places a menu above the caret, or below it if there is more space. If it is too high for the window, it becomes
 * smaller.
 */
export function placeAtCaret(box: HTMLElement, caret: DOMRect | null): void {
  if (!caret) return;
  box.style.maxHeight = "";
  const { offsetWidth: width, offsetHeight: height } = box;
  const above = caret.top - GAP - MARGIN;
  const below = window.innerHeight - caret.bottom - GAP - MARGIN;
  const isAbove = height <= above || above >= below;
  const maxHeight = isAbove ? above : below;
  const left = Math.max(MARGIN, Math.min(caret.left, window.innerWidth - width - MARGIN));
  const top = isAbove ? caret.top - GAP - Math.min(height, above) : caret.bottom + GAP;
  Object.assign(box.style, { left: `${left}px`, top: `${top}px`, maxHeight: `${maxHeight}px` });
}
