// Colours code. This takes long, so it is done in a worker, which starts when the first code becomes visible. The page
// can be used meanwhile.
import { RecentMap } from "../../rules/recent-map.ts";
import type { HighlightedPart, HighlightRequest, HighlightResponse } from "./highlight-worker.ts";
import { resolveLanguage } from "./languages.ts";

export interface CodeToken {
  content: string;
  color?: string;
}

export interface HighlightedCode {
  /** The tokens of each line. */
  lines: readonly (readonly CodeToken[])[];
  /** The theme's colour for text without a token colour. */
  foreground: string;
  /** "text" if the requested language is unknown. */
  language: string;
}

interface Waiting {
  resolve(part: HighlightedPart): void;
  reject(error: Error): void;
}

let worker: Worker | undefined;
let requests = 0;
const waiting = new Map<number, Waiting>();

function startWorker(): Worker {
  const started = new Worker(new URL("./highlight-worker.ts", import.meta.url), { type: "module" });
  started.onmessage = ({ data }: MessageEvent<HighlightResponse>) => {
    const request = waiting.get(data.id);
    waiting.delete(data.id);
    if ("error" in data) request?.reject(new Error(data.error));
    else request?.resolve(data);
  };
  started.onerror = (event) => {
    // The next request starts a new worker.
    worker = undefined;
    started.terminate();
    for (const { reject } of waiting.values()) reject(new Error(event.message || "代码高亮不可用"));
    waiting.clear();
  };
  return started;
}

function ask(request: Omit<HighlightRequest, "id">): Promise<HighlightedPart> {
  worker ??= startWorker();
  const id = ++requests;
  worker.postMessage({ ...request, id } satisfies HighlightRequest);
  return new Promise((resolve, reject) => waiting.set(id, { resolve, reject }));
}

const results = new RecentMap<HighlightedCode>(160);

/** Returns the worker's earlier answer for exactly this code, if there is one. */
export function highlightCode(code: string, language: string, theme: string): HighlightedCode | undefined {
  return results.get(theme, language, code);
}

/**
 * Supports all languages that have a grammar. If the worker doesn't have the language, its grammar is loaded and sent.
 */
export async function highlightCodeAsync(code: string, language: string, theme: string): Promise<HighlightedCode> {
  let result = await ask({ code, language, theme });
  const name = resolveLanguage(language);
  if (result.language !== name) {
    const { bundledLanguages } = await import("shiki/langs");
    const load = Object.hasOwn(bundledLanguages, name) && bundledLanguages[name as keyof typeof bundledLanguages];
    if (load) result = await ask({ code, language, theme, grammars: (await load()).default });
  }
  results.set(result, theme, language, code);
  return result;
}

const REST_MS = 80;
/** The maximum number of new lines in an answer, because the page is blocked while it reads them. */
const ANSWERED_LINES = 1000;

export interface GrowingCode {
  /** Updates the code. */
  show(code: string, language: string): void;
  stop(): void;
}

/** Colours code that may grow. Only new lines are tokenized, and not more often than people can notice. */
export function createGrowingCode(theme: string, onColoured: (code: HighlightedCode) => void): GrowingCode {
  const block = crypto.randomUUID();
  let wanted: { code: string; language: string } | undefined;
  let known: HighlightedCode["lines"] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isBusy = false;
  let restsUntil = 0;

  const schedule = () => {
    if (!isBusy) timer ??= setTimeout(colour, Math.max(0, restsUntil - performance.now()));
  };
  const colour = async () => {
    timer = undefined;
    if (!wanted) return;
    isBusy = true;
    const current = wanted;
    const code = firstLines(current.code, known.length + ANSWERED_LINES);
    let isWhole = true;
    try {
      const { first, lines, foreground, language } = await ask({ ...current, code, block, theme });
      known = [...known.slice(0, first), ...lines];
      isWhole = code === current.code;
      onColoured({ lines: known, foreground, language });
    } catch (error) {
      console.error("[代码高亮] 失败:", error);
    }
    isBusy = false;
    restsUntil = performance.now() + REST_MS;
    if (wanted && (wanted !== current || !isWhole)) schedule();
  };
  return {
    show(code, language) {
      wanted = { code, language };
      schedule();
    },
    stop() {
      wanted = undefined;
      clearTimeout(timer);
      timer = undefined;
    },
  };
}

function firstLines(code: string, count: number): string {
  let end = -1;
  for (let line = 0; line < count; line++) {
    end = code.indexOf("\n", end + 1);
    if (end < 0) return code;
  }
  return code.slice(0, end);
}
