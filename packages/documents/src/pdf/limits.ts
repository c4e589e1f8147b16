// How far texts on a page of a PDF may stand apart to belong together, and how many of them show something. Distances are
// multiples of the font size, unless they are in the page's units.

/** Gaps between texts of one line. */
export const GAP = {
  /** Letters of one text touch. So it goes on here, even if other texts begin at this place. */
  letter: 0.03,
  /** Narrower spaces are only kerning. */
  word: 0.15,
  /** No space between words is wider, also where both sides of a text are even. */
  cell: 1.5,
};
/** Texts of one line may have different heights: raised letters, figures among Chinese characters, signs of other fonts. */
export const SAME_LINE = 0.5;
/** From one line to the next. Double spacing parts paragraphs and rows. */
export const NEXT_LINE = 1.85;
/** How many times as large letters of the same text may be, since Chinese and others come from different fonts. */
export const SAME_SIZE = 1.15;
/** As a part of the size before: indices, such as the "2" of "m2", are smaller and belong to their word. */
export const SMALLER = 0.9;
/** As a part of the size before: a smaller number that begins so much higher is a power or a note. */
export const RAISED = 0.2;
/** Paragraphs begin further right by two Chinese characters. */
export const INDENT = 2.5;

/** In the page's units: what begins at the same place differs by rounding only. */
export const SAME_PLACE = 0.5;
/** In the page's units: equal spaces between lines differ by a pixel where programs round the lines' places. */
export const SAME_SPACE = 1;
/** In the page's units: borders end in each other's width, or a little before. */
export const SAME_BORDER = 2.5;

/** Cells are lower than the columns of a paper, which are read one after the other. */
export const MOST_LINES_OF_CELL = 12;
/** A text was wrapped if its lines are at least so wide, and nearly all fill so much of the widest. */
export const WRAPPED = { width: 8, filled: 0.8 };
/** A column shows by so many other texts that begin at its place, and aren't further up or down than a few rows. */
export const COLUMN = { fewest: 2, furthest: 15 };
/** A table's head seldom has more, and the title of a group neither. */
export const MOST_ROWS_OF_HEAD = 2;
/** Only maps and drawings have more lines drawn on them, and the search would take long. */
export const MOST_FLOORS = 20_000;
