// Colours code that grows: finished lines keep their colours, and only what is new is looked at, a slice at a time, so that
// long code never holds up the page.
import type { GrammarState } from "shiki/types";
import { type CodeTheme, type CodeToken, highlightPart } from "./highlighter.ts";

const LINES_PER_SLICE = 200;

export interface Colouring {
  lines: readonly (readonly CodeToken[])[];
  foreground: string;
}

export interface GrowingHighlight {
  /** Null while the highlighter isn't there. `isComplete` is false when lines are left for another call. */
  update(code: string, language: string): { colouring: Colouring; isComplete: boolean } | null;
}

export function createGrowingHighlight(theme: CodeTheme): GrowingHighlight {
  let finishedText = "";
  let finishedLines: CodeToken[][] = [];
  let state: GrammarState | undefined;
  let usedLanguage = "";

  return {
    update(code, language) {
      if (language !== usedLanguage || !code.startsWith(finishedText)) {
        [finishedText, finishedLines, state, usedLanguage] = ["", [], undefined, language];
      }
      const slice = takeLines(code.slice(finishedText.length));
      const end = slice.lastIndexOf("\n") + 1;
      const finished = end > 0 ? highlightPart(slice.slice(0, end - 1), language, theme, state) : undefined;
      if (finished === null) return null;
      if (finished) {
        finishedText += slice.slice(0, end);
        finishedLines = [...finishedLines, ...finished.lines];
        state = finished.state;
      }
      const isComplete = finishedText.length + slice.length - end >= code.length;
      const last = isComplete ? highlightPart(slice.slice(end), language, theme, state) : finished;
      if (!last) return null;
      const lines = isComplete ? [...finishedLines, ...last.lines] : finishedLines;
      return { colouring: { lines, foreground: last.foreground }, isComplete };
    },
  };
}

/** As many lines as one slice takes, with the newline behind them; all when there are fewer. */
function takeLines(text: string): string {
  let end = 0;
  for (let count = 0; count < LINES_PER_SLICE; count++) {
    const next = text.indexOf("\n", end);
    if (next < 0) return text;
    end = next + 1;
  }
  return text.slice(0, end);
}
