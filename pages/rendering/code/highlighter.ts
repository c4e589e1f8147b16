// Colours code. The grammars are heavy, so all of it happens in a worker: code in a message gets its colours without
// ever holding up the page. The worker starts with the first code that comes into sight.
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
  /** The theme's colour for all other text. */
  foreground: string;
  /** "text" when the language that was asked for is unknown. */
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
    // The next code tries with another one.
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

/** What the worker has answered about this very code; nothing before that. */
export function highlightCode(code: string, language: string, theme: string): HighlightedCode | undefined {
  return results.get(theme, language, code);
}

/** In any language that has a grammar. Those that the worker lacks are fetched, and stay with it. */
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
/** So many new lines come in one answer: the page has to unpack them. */
const ANSWERED_LINES = 1000;

export interface GrowingCode {
  /** The code as it is now. */
  show(code: string, language: string): void;
  stop(): void;
}

/**
 * Colours code that may grow, again and again, but never faster than anybody could see. Only what is new is looked at.
 */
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
