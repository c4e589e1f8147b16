// Formulas whose results change although nobody changes the workbook. Excel works them out anew whenever it opens the file.
import { attribute, child, childElements } from "../xml.ts";
import { changeParts } from "./formula-text.ts";
import type { Workbook } from "./workbook.ts";

export const OF_TODAY = /\b(TODAY|NOW)\(/i;
export const RANDOM = /\bRAND(BETWEEN|ARRAY)?\(/i;

/** Returns whether a formula has what is looked for, itself or in a name of the workbook, such as "今天" for TODAY(). */
export function findIn({ root }: Workbook, wanted: RegExp): (formula: string) => boolean {
  const names = childElements(child(root, "x:definedNames"), "x:definedName");
  const found = new Set<string>();
  const has = (formula: string) => {
    if (wanted.test(formula)) return true;
    let isNamed = false;
    if (found.size > 0)
      changeParts(formula, ({ all }) => {
        isNamed ||= found.has(all.slice(all.lastIndexOf("!") + 1).toLowerCase());
        return all;
      });
    return isNamed;
  };
  // A name may stand for another one.
  for (let size = -1; size < found.size; ) {
    size = found.size;
    for (const name of names) if (has(name.textContent ?? "")) found.add((attribute(name, "name") ?? "").toLowerCase());
  }
  return has;
}
