// The worker that colours code for the page.
import { createHighlighterCore, type HighlighterCore } from "shiki/core";
import { createOnigurumaEngine } from "shiki/engine/oniguruma";
import type { LanguageRegistration } from "shiki/types";
import { createGrowingHighlight, type GrowingHighlight } from "./growing-highlight.ts";
import type { HighlightedCode } from "./highlighter.ts";
import { resolveLanguage } from "./languages.ts";

export interface HighlightRequest {
  id: number;
  code: string;
  language: string;
  /** The id of a block of code that may grow. */
  block?: string;
  /** The theme of a block's first request. It can't be changed later. */
  theme: string;
  /** Only for a language that the worker doesn't have. */
  grammars?: LanguageRegistration[];
}

export interface HighlightedPart extends HighlightedCode {
  /** The first line that has changed since the last answer about this block. */
  first: number;
}

export type HighlightResponse = { id: number } & (HighlightedPart | { error: string });

const ready = createHighlighterCore({
  engine: createOnigurumaEngine(import("shiki/wasm")),
  themes: [import("shiki/themes/github-light.mjs"), import("shiki/themes/github-dark.mjs")],
});

/** The languages that are most common in messages. Each is loaded when it is needed. */
const COMMON_LANGUAGES = new Map<string, () => Promise<LanguageRegistration[]>>(
  Object.entries({
    javascript: () => import("shiki/langs/javascript.mjs"),
    typescript: () => import("shiki/langs/typescript.mjs"),
    python: () => import("shiki/langs/python.mjs"),
    java: () => import("shiki/langs/java.mjs"),
    json: () => import("shiki/langs/json.mjs"),
    markdown: () => import("shiki/langs/markdown.mjs"),
    html: () => import("shiki/langs/html.mjs"),
    css: () => import("shiki/langs/css.mjs"),
    shellscript: () => import("shiki/langs/shellscript.mjs"),
    go: () => import("shiki/langs/go.mjs"),
    rust: () => import("shiki/langs/rust.mjs"),
    sql: () => import("shiki/langs/sql.mjs"),
    tsx: () => import("shiki/langs/tsx.mjs"),
    jsx: () => import("shiki/langs/jsx.mjs"),
    yaml: () => import("shiki/langs/yaml.mjs"),
    toml: () => import("shiki/langs/toml.mjs"),
    c: () => import("shiki/langs/c.mjs"),
    cpp: () => import("shiki/langs/cpp.mjs"),
  }).map(([name, load]) => [name, async () => (await load()).default]),
);

/** The most recently used blocks. If a block was removed, it is coloured from its beginning again. */
const blocks = new Map<string, GrowingHighlight>();
const REMEMBERED_BLOCKS = 50;

function takeBlock(block: string, highlighter: HighlighterCore, theme: string): GrowingHighlight {
  const highlight = blocks.get(block) ?? createGrowingHighlight(highlighter, theme);
  blocks.delete(block);
  blocks.set(block, highlight);
  if (blocks.size > REMEMBERED_BLOCKS) blocks.delete(blocks.keys().next().value!);
  return highlight;
}

async function answer({ code, language, block, theme, grammars }: HighlightRequest): Promise<HighlightedPart> {
  const highlighter = await ready;
  const name = resolveLanguage(language);
  const isLoaded = () => highlighter.getLoadedLanguages().includes(name);
  if (!isLoaded()) await highlighter.loadLanguage(grammars ?? (await COMMON_LANGUAGES.get(name)?.()) ?? []);
  const highlight = block ? takeBlock(block, highlighter, theme) : createGrowingHighlight(highlighter, theme);
  return highlight(code, isLoaded() ? name : "text");
}

addEventListener("message", async ({ data }: MessageEvent<HighlightRequest>) => {
  const { id } = data;
  const response = await answer(data).then(
    (part): HighlightResponse => ({ id, ...part }),
    (error): HighlightResponse => ({ id, error: String(error) }),
  );
  postMessage(response);
});
