// How the lines of a text are put together, whatever kind of file it is from.

/**
 * For cells, notes and other texts that have one line for themselves. The search begins only where spaces begin, since many
 * of them would take minutes.
 */
export const joinLines = (text: string) => text.trim().replace(/(?<!\s)\s*[\r\n]+\s*/g, " / ");

/** `asides` are the texts that stand beside the others in the file, such as notes. They follow at the end. */
export const withAsides = (blocks: readonly string[], asides: readonly string[]) =>
  [...blocks, asides.filter(Boolean).join("\n")].filter(Boolean).join("\n\n");

/** Shows the text of a box at the place to which it belongs. */
export const boxMark = (text: string) => text && `[文本框：${text}]`;

/** LibreOffice prints the names of sheets and the pages' numbers above and below them, unless somebody writes other texts. */
export const isAutomaticHead = (text: string) => /^(\?{3}( \(\?{3}\) \/ [\d/:, ]+)?|(Page|页) 1( \/ \d+)?)$/.test(text);
