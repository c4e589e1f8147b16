// Formulas between dollar signs, but no prices: a single "$" closes one only with no blank before it and no digit behind it, and
// not out of code.
import remarkMath from "remark-math";
import type { Processor } from "unified";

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
        const isPrice =
          !formula.startsWith("$$") && (/`|\s\$$/.test(formula) || /\d/.test(String.fromCharCode(next ?? 0)));
        return isPrice ? nok(next) : ok(next);
      };
      return inline.tokenize.call(this, effects, judge, nok);
    },
  };
}
