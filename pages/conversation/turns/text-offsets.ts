// Converts between positions in a message's elements and offsets in its displayed text, to find quotes again.

export interface TextPosition {
  node: Text;
  offset: number;
}

/** A position between two text nodes is returned as the end of the first one. */
export function positionAtTextOffset(element: Element, offset: number): TextPosition | null {
  if (!Number.isInteger(offset) || offset < 0) return null;
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  let passed = 0;
  for (let node = texts.nextNode() as Text | null; node; node = texts.nextNode() as Text | null) {
    if (passed + node.length >= offset) return { node, offset: offset - passed };
    passed += node.length;
  }
  return null;
}

/** Returns the number of characters in the element before this position. */
export function textOffsetWithin(element: Element, node: Node, offset: number): number {
  const before = document.createRange();
  before.setStart(element, 0);
  before.setEnd(node, offset);
  return before.toString().length;
}

export function createTextRange(element: Element, start: number, end: number): Range | null {
  const from = positionAtTextOffset(element, start);
  const to = end > start ? positionAtTextOffset(element, end) : null;
  if (!from || !to) return null;
  const range = document.createRange();
  range.setStart(from.node, from.offset);
  range.setEnd(to.node, to.offset);
  return range;
}
