// Colours code that grows. Finished lines aren't tokenized again: the grammar continues from its state at their end.
import type { GrammarState, HighlighterCore } from "shiki/types";
import { LONGEST_COLOURED_LINE } from "./code-parts.ts";
import type { HighlightedPart } from "./highlight-worker.ts";
import type { CodeToken } from "./highlighter.ts";

export type GrowingHighlight = (code: string, language: string) => HighlightedPart;

/** Replaces colours of the themes that are hard to read on this program's background. */
const READABLE = {
  "github-light": { "#d73a49": "#cf222e", "#e36209": "#b04a00", "#22863a": "#1f7a34" },
  "github-dark": { "#6a737d": "#9198a1" },
};

export function createGrowingHighlight(highlighter: HighlighterCore, theme: string): GrowingHighlight {
  let finishedText = "";
  let finishedLines = 0;
  let state: GrammarState | undefined;
  let usedLanguage = "";

  return (code, language) => {
    const colour = (text: string) => {
      const { tokens, fg, grammarState } = highlighter.codeToTokens(text, {
        lang: language,
        theme,
        colorReplacements: READABLE,
        grammarState: state,
        // If the time ran out within a line, all lines after it would get wrong colours. The first line in a language
        // may take long.
        tokenizeTimeLimit: 10_000,
        tokenizeMaxLineLength: LONGEST_COLOURED_LINE,
      });
      const lines = tokens.map((line) => line.map(({ content, color }): CodeToken => ({ content, color })));
      return { lines, foreground: fg!, grammarState };
    };
    if (language !== usedLanguage || !code.startsWith(finishedText)) {
      [finishedText, finishedLines, state, usedLanguage] = ["", 0, undefined, language];
    }
    const first = finishedLines;
    const lines: CodeToken[][] = [];
    const end = code.lastIndexOf("\n") + 1;
    if (end > finishedText.length) {
      const finished = colour(code.slice(finishedText.length, end - 1));
      lines.push(...finished.lines);
      state = finished.grammarState;
      finishedText = code.slice(0, end);
      finishedLines += finished.lines.length;
    }
    const last = colour(code.slice(end));
    return { first, lines: lines.concat(last.lines), foreground: last.foreground, language };
  };
}
