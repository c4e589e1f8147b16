// Finds what a draft leaves out of a PDF's lines: what its pages repeat, and the contents, which Word makes anew.
import { GAP, type PageLine } from "./draft-lines.ts";
import { keyOf, usualSize } from "./draft-text.ts";

const ENTRY = /^(.+?)(?:\.{4,}|…{2,}|·{4,})[.…·]*([\divx]+)$/i;
const CONTENTS = /^(目[录錄次]|(Tableof)?Contents)$/i;
/** Longer ones, and those that begin with 0, count certificates and the like. */
const PAGE_NUMBER = /(?<!\d)[1-9]\d{0,3}(?!\d)/g;
/** They are numbered like pages, and often begin one. */
const ATTACHMENT = /^(附[件录錄表图圖]|Appendix|Annex)/i;

/** Headers, footers and the numbers of pages: what several have at the same height, also with a number that grows with them. */
export function findRepeated(lines: readonly PageLine[], pages: number): PageLine[] {
  const tables = Map.groupBy(lines, ({ row }) => row?.table);
  const atEdge = lines.filter(({ row, isAtEdge }) =>
    row ? tables.get(row.table)!.every((other) => other.isAtEdge !== false) : isAtEdge,
  );
  const largest = usualSize(lines) * 1.1;
  const heightOf = ({ place }: PageLine) => Math.round(place?.y ?? 0);
  const alike = new Map<string, PageLine[]>();
  for (const line of atEdge) {
    const text = keyOf(line.text);
    if (ATTACHMENT.test(text) || (line.place?.size ?? 0) > largest) continue;
    const counted = Array.from(
      text.matchAll(PAGE_NUMBER),
      ({ 0: digits, index }) =>
        `${text.slice(0, index)}#${Number(digits) - line.page}#${text.slice(index + digits.length)}`,
    );
    // "Chapter 2   14"
    const alone = line.text
      .split(GAP)
      .flatMap((part) => (/^[1-9]\d{0,3}$/.test(part) ? `页#${Number(part) - line.page}` : []));
    for (const key of [text, ...counted, ...alone].map((one) => `${heightOf(line)} ${one}`))
      alike.set(key, [...(alike.get(key) ?? []), line]);
  }
  const isOften = ([key, same]: [string, PageLine[]]) => {
    // A short table may begin at the end of several pages.
    if (same[0]!.row && same.length * 2 < pages) return false;
    const fewest = /\p{L}/u.test(key) ? Math.min(3, Math.max(2, pages)) : key.includes("#") ? 2 : 3;
    return new Set(same.map(({ page }) => page)).size >= fewest;
  };
  const found = new Set([...alike].filter(isOften).flatMap(([, same]) => same));
  // Where the other pages have their text, it is a heading that is the first line of some.
  const heights = [...Map.groupBy(atEdge, heightOf)];
  const isBesideText = (line: PageLine) => {
    const near = heights.filter(([height]) => Math.abs(height - heightOf(line)) <= (line.place?.size ?? 0));
    const beside = near.flatMap(([, same]) => same);
    return beside.filter((other) => found.has(other)).length * 2 < beside.length;
  };
  const isWhole = ({ row }: PageLine) => !row || tables.get(row.table)!.every((other) => found.has(other));
  return atEdge.filter((line) => found.has(line) && isWhole(line) && !isBesideText(line));
}

/** The contents at the beginning, and how deep the headings are that they name. Entries that lead nowhere aren't found. */
export function findContents(lines: readonly PageLine[]): { lines: PageLine[]; depths: Map<string, number> } {
  const entries = lines.flatMap((line) => {
    const [, name] = ENTRY.exec(keyOf(line.text)) ?? [];
    return name ? [{ name, line }] : [];
  });
  const pages = new Set<number>();
  for (const { line } of entries)
    if (pages.size === 0 || pages.has(line.page) || pages.has(line.page - 1)) pages.add(line.page);
  const isInside = ({ page }: PageLine) => pages.has(page);
  const text = lines
    .filter((line) => !entries.some((entry) => entry.line === line))
    .map((line) => keyOf(line.text))
    .join("");
  const found = entries.filter(({ name, line }) => isInside(line) && text.includes(name));
  const starts = [...new Set(found.map(({ line }) => Math.round((line.place?.left ?? 0) / 4)))].sort(
    (one, other) => one - other,
  );
  const depths = new Map(
    found.map(({ name, line }) => [name, Math.min(3, starts.indexOf(Math.round((line.place?.left ?? 0) / 4)) + 1)]),
  );
  const titles = lines.filter((line) => isInside(line) && CONTENTS.test(keyOf(line.text)));
  return { lines: found.length > 0 ? [...titles, ...found.map(({ line }) => line)] : [], depths };
}
