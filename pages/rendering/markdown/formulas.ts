// Formulas between dollar signs, but no prices.
import remarkMath from "remark-math";
import type { Processor } from "unified";
import { isPrice } from "./prices.ts";

const DOLLAR = 36;

export function remarkFormulas(this: Processor): void {
  remarkMath.call(this);
  const constructs = this.data("micromarkExtensions")!.at(-1)!.text!;
  const inline = [constructs[DOLLAR]!].flat()[0]!;
  constructs[DOLLAR] = {
    ...inline,
    tokenize(effects, ok, nok) {
      const judge: typeof ok = (next) => {
        const formula = this.sliceSerialize(this.events.at(-1)![1]);
        const isNone = !formula.startsWith("$$") && isPrice(formula.slice(1, -1), String.fromCharCode(next ?? 0));
        return isNone ? nok(next) : ok(next);
      };
      return inline.tokenize.call(this, effects, judge, nok);
    },
  };
}
