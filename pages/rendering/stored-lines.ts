// Writes a line of text in the stored form. Whether asterisks mean emphasis depends on the characters beside them, so
// they can only be written once the line is complete. Until then, characters that never occur in texts mark where
// emphasis begins and ends.

const [OPEN, CLOSE] = ["\uFDD0", "\uFDD1"];
export const HARD_BREAK = "\uFDD2";

const EDGES = new RegExp(`^([\\s${HARD_BREAK}]*)(.*?)([\\s${HARD_BREAK}]*)$`, "s");

/** Blanks at both ends are moved outside of the emphasis. */
export function emphasize(content: string, signs: string): string {
  const [, before, inner, after] = EDGES.exec(content)!;
  return inner ? `${before}${OPEN}${signs}${OPEN}${inner}${CLOSE}${signs}${CLOSE}${after}` : content;
}

const OPENING = new RegExp(`([\\p{L}\\p{N}])((?:${OPEN}[*_~]+${OPEN})+)(?=(.))`, "gu");
const CLOSING = new RegExp(`(?<=(.))((?:${CLOSE}[*_~]+${CLOSE})+)([\\p{L}\\p{N}])`, "gu");
export const CHINESE = /[\p{Script=Han}\u3000-\u303F\uFF00-\uFFEF]/u;

export function finishLine(line: string): string {
  return line
    .replace(new RegExp(`[ ${HARD_BREAK}]+$`), "")
    .replace(new RegExp(`(?<=^|${HARD_BREAK})[ \\t\\u00A0\\u3000]`, "g"), asEntity)
    .replace(OPENING, (_all, outer, signs, inner) => besideSigns(outer, signs, inner) + signs)
    .replace(CLOSING, (_all, inner, signs, outer) => signs + besideSigns(outer, signs, inner))
    .replaceAll(OPEN, "")
    .replaceAll(CLOSE, "")
    .replaceAll(HARD_BREAK, "\\\n");
}

/**
 * Between a letter and a punctuation mark, asterisks don't start emphasis. If the letter is written as an entity, they
 * do, because the entity ends with punctuation.
 */
function besideSigns(letter: string, signs: string, inner: string): string {
  const isMixed = signs.includes("~") && signs.includes("*");
  const touchesPunctuation = isMixed || (/[\p{P}\p{S}]/u.test(inner) && !CHINESE.test(inner));
  return signs.includes("_") || (touchesPunctuation && !CHINESE.test(letter)) ? asEntity(letter) : letter;
}

const asEntity = (character: string) => `&#${character.codePointAt(0)};`;
