// Where texts stand on a page of a PDF.

/** Sizes and distances are in the page's units; `y` grows upwards. */
export interface Line extends Span {
  text: string;
  y: number;
  size: number;
  /** Parted by spaces. */
  words: (Span & { text: string })[];
}

export interface Span {
  left: number;
  right: number;
}

export const isMet = (one: Span, other: Span) => one.left < other.right && other.left < one.right;
