// Reads formulas in LaTeX for Word's own form, together with what models write often but the library doesn't know.
import { latexToMath } from "docx/math";

/** What stands between two braces, which may hold others. */
const BRACES = String.raw`\{((?:[^{}]|\{(?:[^{}]|\{[^{}]*\})*\})*)\}`;
const CHEMISTRY = new RegExp(String.raw`\\ce\s*${BRACES}`, "g");
const LONG_EQUAL = new RegExp(String.raw`\\xlongequal(?:\[([^\]]*)\])?\s*${BRACES}`, "g");

export const readLatex = (latex: string) =>
  latexToMath(
    latex
      .replace(CHEMISTRY, (_, formula: string) => `\\mathrm{${readChemistry(formula)}}`)
      .replace(LONG_EQUAL, (_, below: string | undefined, above: string) => {
        const equal = `\\overset{${above}}{=\\!=}`;
        return below ? `\\underset{${below}}{${equal}}` : equal;
      })
      .replace(/\\([A-Za-z]+)/g, (command, name: string) => SIGNS[name] ?? command),
  );

/** Signs that school books have, but not the library. */
const SIGNS: Record<string, string> = { lt: "<", gt: ">", subsetneqq: "⫋", supsetneqq: "⫌" };

const ARROWS: Record<string, string> = {
  "->": "rightarrow",
  "<-": "leftarrow",
  "<->": "leftrightarrow",
  "<=>": "rightleftharpoons",
};

/** "2H2 + O2 ->[点燃] 2H2O", "SO4^2-", "H+", "CO2 ^", "CuSO4*5H2O". */
const readChemistry = (formula: string): string =>
  formula
    .replace(/(<=>|<->|->|<-)(?:\[(.*?)\])?(?:\[(.*?)\])?/g, (_, arrow: string, above?: string, below?: string) =>
      above === undefined ? `\\${ARROWS[arrow]} ` : `\\x${ARROWS[arrow]}${below ? `[${below}]` : ""}{${above}}`,
    )
    .replace(/\s\^(?=\s|$)/g, "\\uparrow ")
    .replace(/\sv(?=\s|$)/g, "\\downarrow ")
    .replace(/([A-Za-z)\]])(\d+)/g, "$1_{$2}")
    .replace(/([\^_])(\d+[+-]?|[+-])/g, "$1{$2}")
    .replace(/(?<=[A-Za-z)\]}])[+-](?=[\s)\]]|$)/g, "^{$&}")
    .replace(/(?<=[A-Za-z)}])[*.](?=\d)/g, "\\cdot ")
    // LibreOffice would leave a gap within "Ba".
    .replace(/[A-Z][a-z](?=[_^])/g, "{$&}");
