// Formulas look for words, as COUNTIF does for "合格". Where a translation has replaced these, they find nothing.
import { cellName } from "@velmora/documents/workbook/addresses.ts";
import type { Workbook } from "@velmora/documents/workbook/workbook.ts";
import { nameSome } from "./insert-rows.ts";

/** Names the formulas that look for `translated` texts which no cell has any more. */
export function tellSought(workbook: Workbook, translated: ReadonlyMap<string, string>): string[] {
  const cells = (translated.size > 0 ? workbook.sheets : []).flatMap((sheet) =>
    [...sheet.rows].flatMap(([row, own]) => [...own.cells].map(([column, cell]) => ({ sheet, row, column, cell }))),
  );
  const places = new Map<string, string[]>();
  for (const { sheet, row, column, cell } of cells)
    for (const [, word = ""] of cell.formula?.matchAll(/"([^"]+)"/g) ?? [])
      if (translated.has(word))
        places.set(word, [...(places.get(word) ?? []), `${sheet.name}!${cellName(row, column)}`]);
  for (const { cell } of places.size > 0 ? cells : []) places.delete(workbook.text(cell));
  if (places.size === 0) return [];
  const words = [...places.keys()].map((word) => `“${word}”`).join("、");
  return [`注意：${words}都翻译了，${nameSome(new Set([...places.values()].flat()))} 的公式还在找原来的词，也要改`];
}
