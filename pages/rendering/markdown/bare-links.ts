// There are no blanks between Chinese words, so the parser would continue a web address to the end of the sentence.
// This ends it at the first full-width punctuation mark.
import { FULL_WIDTH_MARKS } from "@velmora/shared/utils/mention-tokens.ts";

const ADDRESS = `(?:(?<![A-Za-z])https?://|(?<![^\\s*_~(])www\\.)[^\\s<${FULL_WIDTH_MARKS}]+(?=[${FULL_WIDTH_MARKS}])`;
const ADDRESS_END = new RegExp(`[${FULL_WIDTH_MARKS}]`);
/** Addresses that are already marked as links. */
const SETTLED = `\\]\\([^)\\n]*\\)|<[^>\\n]*>|^[ \\t>]*\\[[^\\]\\n]+\\]:.*$`;
const PIECE = new RegExp(`${SETTLED}|(?<address>${ADDRESS})`, "gim");

export function closeBareLinks(text: string): string {
  if (!/https?:\/\/|www\./i.test(text)) return text;
  return text.replace(PIECE, (piece, ...rest) => {
    const { address } = rest.at(-1) as { address?: string };
    if (!address) return piece;
    return markAddress(address).join("");
  });
}

/** Returns the address as a link, and the text after it. */
export function markAddress(address: string): [link: string, rest: string] {
  const link = trimAddress(address.split(ADDRESS_END, 1)[0]!);
  const marked = /^www/i.test(link) ? `[${link}](<http://${link}>)` : `<${link}>`;
  return [marked, address.slice(link.length)];
}

/** Removes punctuation that belongs to the surrounding sentence. */
function trimAddress(address: string): string {
  const trimmed = address.replace(/[?!.,:*_~'"]+$/, "");
  const count = (bracket: string) => trimmed.split(bracket).length;
  if (trimmed.endsWith(")") && count(")") > count("(")) return trimAddress(trimmed.slice(0, -1));
  return trimmed;
}
