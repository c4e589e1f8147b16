// Chinese sentences have no blanks, so a bare web address seems to go on after its end, and takes the rest of the
// sentence with it. It ends at the first full-width mark.
import { FULL_WIDTH_MARKS } from "@velmora/shared/utils/mention-tokens.ts";

const ADDRESS = `(?:(?<![A-Za-z])https?://|(?<![^\\s*_~(])www\\.)[^\\s<${FULL_WIDTH_MARKS}]+(?=[${FULL_WIDTH_MARKS}])`;
const ADDRESS_END = new RegExp(`[${FULL_WIDTH_MARKS}]`);
/** Addresses that are marked as such already. */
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

/** As a link, and what stands behind it. */
export function markAddress(address: string): [link: string, rest: string] {
  const link = trimAddress(address.split(ADDRESS_END, 1)[0]!);
  const marked = /^www/i.test(link) ? `[${link}](<http://${link}>)` : `<${link}>`;
  return [marked, address.slice(link.length)];
}

/** Without the punctuation of the sentence around it. */
function trimAddress(address: string): string {
  const trimmed = address.replace(/[?!.,:*_~'"]+$/, "");
  const count = (bracket: string) => trimmed.split(bracket).length;
  if (trimmed.endsWith(")") && count(")") > count("(")) return trimAddress(trimmed.slice(0, -1));
  return trimmed;
}
