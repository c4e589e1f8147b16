// Colours code. One highlighter serves the whole page: it is loaded when the first code comes into sight, and from then on
// answers at once.
import type { GrammarState, HighlighterCore, ThemedToken } from "shiki/types";
import { resolveLanguage } from "./languages.ts";

export type CodeTheme = "github-light" | "github-dark" | "one-light" | "one-dark-pro";

export interface CodeToken {
  content: string;
  color?: string;
}

export interface HighlightedCode {
  /** The tokens of each line. */
  lines: CodeToken[][];
  /** The theme's colour for all other text. */
  foreground: string;
  /** "text" when the wanted language isn't loaded. */
  language: string;
}

let highlighter: HighlighterCore | undefined;
let loading: Promise<HighlighterCore> | undefined;
const waiting = new Set<() => void>();

export function ensureHighlighter(): Promise<HighlighterCore> {
  loading ??= loadHighlighter().catch((error) => {
    // The next code in sight tries again.
    loading = undefined;
    throw error;
  });
  return loading;
}

async function loadHighlighter(): Promise<HighlighterCore> {
  const { createCodeHighlighter } = await import("./highlighter-setup.ts");
  highlighter = await createCodeHighlighter();
  const listeners = [...waiting];
  waiting.clear();
  for (const listener of listeners) {
    try {
      listener();
    } catch (error) {
      console.error("[代码高亮] ready listener 抛错:", error);
    }
  }
  return highlighter;
}

/** Runs the listener as soon as colouring is possible, which may be now. */
export function onHighlighterReady(listener: () => void): () => void {
  if (highlighter) {
    listener();
    return () => {};
  }
  waiting.add(listener);
  ensureHighlighter().catch((error) => console.error("[代码高亮] 加载失败:", error));
  return () => void waiting.delete(listener);
}

/** Null while the highlighter isn't there. */
export function highlightCode(code: string, language: string, theme: CodeTheme): HighlightedCode | null {
  const result = highlightPart(code, language, theme);
  return result && { lines: result.lines, foreground: result.foreground, language: result.language };
}

/** Loads the language first when needed. */
export async function highlightCodeAsync(code: string, language: string, theme: CodeTheme): Promise<HighlightedCode> {
  const loaded = await ensureHighlighter();
  const name = resolveLanguage(language);
  if (!loaded.getLoadedLanguages().includes(name)) {
    const { bundledLanguages } = await import("shiki/langs");
    const grammar = Object.hasOwn(bundledLanguages, name) && bundledLanguages[name as keyof typeof bundledLanguages];
    if (grammar) await loaded.loadLanguage(grammar);
  }
  return highlightCode(code, language, theme)!;
}

interface HighlightedPart extends HighlightedCode {
  /** From which the lines that follow can go on. */
  state?: GrammarState;
}

/** A piece of a longer text, from the state in which the lines before it ended. */
export function highlightPart(
  code: string,
  language: string,
  theme: CodeTheme,
  grammarState?: GrammarState,
): HighlightedPart | null {
  if (!highlighter) return null;
  const name = resolveLanguage(language);
  const lang = highlighter.getLoadedLanguages().includes(name) ? name : "text";
  const { tokens, fg, grammarState: state } = highlighter.codeToTokens(code, { lang, theme, grammarState });
  return { lines: tokens.map((line) => line.map(toToken)), foreground: fg!, language: lang, state };
}

const toToken = ({ content, color }: ThemedToken): CodeToken => ({ content, color });
