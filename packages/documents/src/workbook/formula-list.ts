// Lists the formulas of a sheet in short: one that goes on down a column is named once.
import { cutText } from "@velmora/shared/utils/cut-text.ts";
import { areaName } from "./addresses.ts";
import { copiesOf } from "./formula-text.ts";
import { shownFormula } from "./formulas.ts";

const MOST_NAMED = 30;
const LONGEST = 200;

/** Cells below each other with the same formula. */
interface Run {
  column: number;
  top: number;
  bottom: number;
  formula: string;
  copy: ReturnType<typeof copiesOf>;
}

export class FormulaList {
  readonly #named: Run[] = [];
  readonly #latest = new Map<number, Run>();
  #count = 0;

  /** The cells of a column must come from top to bottom. */
  add(row: number, column: number, formula: string): void {
    const above = this.#latest.get(column);
    if (above?.bottom === row - 1 && above.copy(row - above.top, 0) === formula) {
      above.bottom = row;
      return;
    }
    const run = { column, top: row, bottom: row, formula, copy: copiesOf(formula) };
    this.#latest.set(column, run);
    this.#count++;
    if (this.#named.length < MOST_NAMED) this.#named.push(run);
  }

  /** A line, or nothing if there are no formulas. */
  tell(): string[] {
    if (this.#count === 0) return [];
    const texts = this.#named.map(({ column, top, bottom, formula, copy }) => {
      const text = `=${cutText(shownFormula(formula).replace(/\s+/g, " "), LONGEST)}`;
      const nameOf = (from: number) => areaName({ top: from, bottom, left: column, right: column });
      if (top === bottom || copy(1, 0) === formula) return `${nameOf(top)} ${text}`;
      // The formula is that of the first cell. The others refer to other rows.
      return `${areaName({ top, bottom: top, left: column, right: column })} ${text}（向下填充到 ${nameOf(bottom)}）`;
    });
    return [`公式：${texts.join("；")}${this.#count > texts.length ? `……共 ${this.#count} 处` : ""}`];
  }
}
