// Notebooks (.ipynb) without the data of their plots, which would fill the answer and say nothing.
import { parseJson } from "@velmora/shared/utils/parse-json.ts";

/** What stands in its place. */
export const DATA_LEFT_OUT = "[数据，略]";

/** Shorter ones, such as the HTML of a small table, do no harm. */
const LONGEST = 2000;
/** Pictures, and what a plot is drawn with, in one line or several. Beside it, an output has a plain text. */
const OUTPUT = /^( *)("(?:image|application|text\/html)[^"\n]*": )(?:"[^\n]*"|[[{]\r?\n[\s\S]*?\n\1[\]}])/gm;
/** That text may name only an object, and all words stand in the HTML, as in a coloured table. */
const ONLY_NAME = /^,\s*"text\/plain": (?:\[\s*)?"</;
/** Pictures within a text. Nobody writes so long a word. */
const DATA = new RegExp(`[\\w+/=]{${LONGEST},}`, "g");

/** All other lines stay as they are in the file, so that an edit finds them. */
export function leaveOutPlots(notebook: string): string {
  // Some programs write all in one line.
  const whole = /\n./.test(notebook) ? undefined : parseJson(notebook);
  const lines = whole === undefined ? notebook : JSON.stringify(whole, null, 1);
  return lines
    .replace(OUTPUT, (all, indent, name, start) => {
      const end = start + all.length;
      const hasWords = name.startsWith('"text/html') && !all.includes("<script");
      const isKept = all.length <= LONGEST || (hasWords && ONLY_NAME.test(lines.slice(end, end + 100)));
      return isKept ? all : `${indent}${name}"${DATA_LEFT_OUT}"`;
    })
    .replace(DATA, DATA_LEFT_OUT);
}
