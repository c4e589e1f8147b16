// The worker that colours code for the page.
import { createHighlighterCore, type HighlighterCore } from "shiki/core";
import { createOnigurumaEngine } from "shiki/engine/oniguruma";
import { createGrowingHighlight, type GrowingHighlight } from "./growing-highlight.ts";
import type { CodeTheme, HighlightedCode } from "./highlighter.ts";
import { resolveLanguage } from "./languages.ts";

export interface HighlightRequest {
  id: number;
  code: string;
  language: string;
  theme: CodeTheme;
  /** Names a piece of code that grows. */
  block?: string;
  /** Other code shows without colours when its language isn't there yet. */
  loadsLanguage?: boolean;
}

export interface HighlightedPart extends HighlightedCode {
  /** The lines before this one are as they were in the last answer about the block. */
  first: number;
}

export type HighlightResponse = { id: number } & (HighlightedPart | { error: string });

const ready = createHighlighterCore({
  engine: createOnigurumaEngine(import("shiki/wasm")),
  themes: [
    import("shiki/themes/github-light.mjs"),
    import("shiki/themes/github-dark.mjs"),
    import("shiki/themes/one-light.mjs"),
    import("shiki/themes/one-dark-pro.mjs"),
  ],
  langs: [
    import("shiki/langs/javascript.mjs"),
    import("shiki/langs/typescript.mjs"),
    import("shiki/langs/python.mjs"),
    import("shiki/langs/java.mjs"),
    import("shiki/langs/json.mjs"),
    import("shiki/langs/markdown.mjs"),
    import("shiki/langs/html.mjs"),
    import("shiki/langs/css.mjs"),
    import("shiki/langs/shellscript.mjs"),
    import("shiki/langs/go.mjs"),
    import("shiki/langs/rust.mjs"),
    import("shiki/langs/sql.mjs"),
    import("shiki/langs/tsx.mjs"),
    import("shiki/langs/jsx.mjs"),
    import("shiki/langs/yaml.mjs"),
    import("shiki/langs/toml.mjs"),
    import("shiki/langs/c.mjs"),
    import("shiki/langs/cpp.mjs"),
  ],
});

/** The newest ones. A block that was forgotten is coloured from its beginning again. */
const blocks = new Map<string, GrowingHighlight>();
const REMEMBERED_BLOCKS = 50;

function takeBlock(block: string | undefined, highlighter: HighlighterCore, theme: CodeTheme): GrowingHighlight {
  const highlight = (block && blocks.get(block)) || createGrowingHighlight(highlighter, theme);
  if (block) {
    blocks.delete(block);
    blocks.set(block, highlight);
    if (blocks.size > REMEMBERED_BLOCKS) blocks.delete(blocks.keys().next().value!);
  }
  return highlight;
}

async function loadLanguage(highlighter: HighlighterCore, language: string): Promise<void> {
  const { bundledLanguages } = await import("shiki/langs");
  if (language in bundledLanguages) {
    await highlighter.loadLanguage(bundledLanguages[language as keyof typeof bundledLanguages]);
  }
}

async function answer({ code, language, theme, block, loadsLanguage }: HighlightRequest): Promise<HighlightedPart> {
  const highlighter = await ready;
  const name = resolveLanguage(language);
  const isLoaded = () => highlighter.getLoadedLanguages().includes(name);
  if (loadsLanguage && !isLoaded()) await loadLanguage(highlighter, name);
  return takeBlock(block, highlighter, theme)(code, isLoaded() ? name : "text");
}

addEventListener("message", async ({ data }: MessageEvent<HighlightRequest>) => {
  const { id } = data;
  const response = await answer(data).then(
    (part): HighlightResponse => ({ id, ...part }),
    (error): HighlightResponse => ({ id, error: String(error) }),
  );
  postMessage(response);
});
