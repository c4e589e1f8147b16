// Opens a workbook with only the first rows of its sheets, so that a preview of a long list with TODAY() appears soon.
import { zipSync } from "fflate";
import type { OfficePackage } from "../office-package.ts";
import { partKey } from "../part-names.ts";
import { columnNumber } from "./addresses.ts";
import { Workbook } from "./workbook.ts";

/** What is known of the rows of a sheet that weren't read. */
export interface Rest {
  first: number;
  last: number;
  hasFormulas: boolean;
  /** The columns that have formulas, also above. The values in all others stay the same from day to day. */
  calculated: ReadonlySet<number>;
}

/** What no formula needs. */
const UNNEEDED = /^(docProps|customXml|xl\/(charts|drawings|embeddings|media|pivot\w+|printerSettings|theme))\//i;
const PACKED = { level: 0 } as const;

interface Wish {
  /** The names of their parts. */
  sheets: readonly string[];
  /** The parts that are known already. */
  unpacked: ReadonlyMap<string, Buffer>;
  mostRows: number;
  /** Whether the formulas further below are asked for, too. */
  needsFormulas: boolean;
}

/** Undefined if the beginnings aren't enough. */
export async function openBeginnings(
  book: OfficePackage,
  { sheets, unpacked, mostRows, needsFormulas }: Wish,
): Promise<Workbook | undefined> {
  const sheetKeys = new Set(sheets.map(partKey));
  const known = new Map([...unpacked].map(([part, bytes]) => [partKey(part), bytes]));
  const rests = new Map<string, Rest | undefined>();
  const parts: Record<string, Uint8Array> = {};
  for (const name of book.names.filter((candidate) => !UNNEEDED.test(candidate))) {
    const key = partKey(name);
    const bytes = known.get(key) ?? (await book.bytes(name));
    const { beginning, rest } = sheetKeys.has(key) ? cutRows(bytes, mostRows) : { beginning: bytes };
    if (needsFormulas && rest?.hasFormulas) return undefined;
    parts[name] = beginning;
    rests.set(key, rest);
  }
  const workbook = new Workbook(zipSync(parts, PACKED), "read");
  for (const sheet of workbook.sheets) sheet.rest = rests.get(partKey(sheet.part));
  return workbook;
}

/** Without a `rest`, nothing was cut off. */
function cutRows(sheet: Buffer, most: number): { beginning: Uint8Array; rest?: Rest } {
  const whole = { beginning: sheet };
  // Each byte is one character, and the names of elements and cells need no others.
  const text = sheet.toString("latin1");
  const end = text.lastIndexOf("</sheetData>");
  let start = text.indexOf("<sheetData>");
  for (let count = 0; count <= most && start >= 0; count++) start = text.indexOf("<row", start + 1);
  if (start < 0 || start > end) return whole;
  const [first, last] = [start, text.lastIndexOf("<row", end)].map((at) =>
    Number(/^<row[^>]*? r="(\d+)"/.exec(text.slice(at, at + 200))?.[1]),
  );
  // Array formulas also fill cells that have none.
  if (!first || !last || text.includes(' t="array"', start)) return whole;
  const calculated = new Set<number>();
  let lastFormula = 0;
  for (let at = text.indexOf("<f"); at >= 0 && at < end; at = text.indexOf("<f", at + 1)) {
    lastFormula = at;
    const [, letters] = /^<c r="([A-Z]+)/.exec(text.slice(text.lastIndexOf("<c ", at), at)) ?? [];
    if (!letters) return whole;
    calculated.add(columnNumber(letters));
  }
  return {
    beginning: Buffer.concat([sheet.subarray(0, start), sheet.subarray(end)]),
    rest: { first, last, hasFormulas: lastFormula > start, calculated },
  };
}
