// Finds out whether a workbook depends on today, and calculates it then. The engine is large, so it is loaded only for this.
import type { OfficePackage } from "../office-package.ts";
import type { Workbook } from "./workbook.ts";

/** In bytes, unpacked. Larger workbooks keep the results in the file. */
const MOST_CALCULATED = 20_000_000;
/** Many long lists only have formulas above their records. */
const LONGEST_HEAD = 200;

interface Wish {
  /** The part that lists the sheets, and those of the sheets. */
  main: string;
  sheets: readonly string[];
  /** How many will be shown of each sheet. */
  mostRows: number;
}

/** `whole` calculates the whole workbook. Undefined if the results in the file are to be shown. */
export async function bringToToday(
  book: OfficePackage,
  { main, sheets, mostRows }: Wish,
  whole: () => Promise<Workbook | undefined>,
): Promise<Workbook | undefined> {
  if (sheets.reduce((size, sheet) => size + book.size(sheet), 0) > MOST_CALCULATED) return undefined;
  try {
    const unpacked = new Map<string, Buffer>();
    for (const part of [main, ...sheets]) {
      const xml = await book.bytes(part);
      unpacked.set(part, xml);
      if (!isOfToday(xml)) continue;
      const beginnings = calculateBeginnings(book, unpacked, sheets, mostRows).catch(() => undefined);
      return (await beginnings) ?? (await whole());
    }
  } catch {
    // A sheet is damaged that may not even be shown.
  }
  return undefined;
}

const isOfToday = (xml: Buffer) => ["TODAY(", "NOW(", "today(", "now("].some((question) => xml.includes(question));

/** Undefined if the results of today need more than the beginnings of the sheets. */
async function calculateBeginnings(
  book: OfficePackage,
  unpacked: ReadonlyMap<string, Buffer>,
  sheets: readonly string[],
  mostRows: number,
): Promise<Workbook | undefined> {
  const [{ openBeginnings }, results] = await Promise.all([import("./beginnings.ts"), import("./missing-results.ts")]);
  const workbook = await openBeginnings(book, {
    sheets,
    unpacked,
    // Some of the rows may be empty.
    mostRows: 2 * Math.min(mostRows, LONGEST_HEAD),
    // Whoever reads all rows gets those without formulas from the file.
    needsFormulas: mostRows > LONGEST_HEAD,
  });
  return workbook && results.bringBeginningsToToday(workbook) ? workbook : undefined;
}
