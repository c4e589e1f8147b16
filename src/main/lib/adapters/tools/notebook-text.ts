// Notebooks (.ipynb) without the data of their plots, which would fill the answer and say nothing.
import { DATA_LEFT_OUT } from "./left-out-text.ts";

/** Shorter ones, such as the HTML of a small table, do no harm. */
const LONGEST = 2000;
/** Pictures, and what a plot is drawn with. Beside it, an output has a plain text. */
const OUTPUT = /^( *)("(?:image|application|text\/html)[^"\n]*": )([[{])\n[\s\S]*?\n\1([\]}])/gm;
/** Base64. Nobody writes so long a word. */
const DATA = new RegExp(`[\\w+/=\\\\]{${LONGEST},}`, "g");

/** All other lines stay as they are in the file, so that an edit finds them. */
export function leaveOutPlots(notebook: string): string {
  return notebook
    .replace(OUTPUT, (all, indent, name, open, close) =>
      all.length > LONGEST ? `${indent}${name}${open}"${DATA_LEFT_OUT}"${close}` : all,
    )
    .replace(DATA, DATA_LEFT_OUT);
}
