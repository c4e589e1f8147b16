// Colours code. The grammars are heavy, so all of it happens in a worker: code in a message gets its colours without ever holding up
// the page. The worker starts with the first code that comes into sight.
import type { HighlightedPart, HighlightRequest, HighlightResponse } from "./highlight-worker.ts";

export interface CodeToken {
  content: string;
  color?: string;
}

export interface HighlightedCode {
  /** The tokens of each line. */
  lines: readonly (readonly CodeToken[])[];
  /** The theme's colour for all other text. */
  foreground: string;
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

const REST_MS = 80;

export interface GrowingCode {
  /** The code as it is now. */
  show(code: string, language: string): void;
  stop(): void;
}

/** Colours code that may grow, again and again, but never faster than anybody could see. Only what is new is looked at. */
export function createGrowingCode(onColoured: (code: HighlightedCode) => void): GrowingCode {
  const block = crypto.randomUUID();
  let wanted = { code: "", language: "" };
  let known: HighlightedCode["lines"] = [];
  let timer: ReturnType<typeof setTimeout> | undefined;
  let isBusy = false;
  let restsUntil = 0;

  const schedule = () => {
    if (!isBusy) timer ??= setTimeout(colour, Math.max(0, restsUntil - performance.now()));
  };
  const colour = async () => {
    timer = undefined;
    isBusy = true;
    const current = wanted;
    try {
      const { first, lines, foreground } = await ask({ ...current, block });
      known = [...known.slice(0, first), ...lines];
      onColoured({ lines: known, foreground });
    } catch (error) {
      console.error("[代码高亮] 失败:", error);
    }
    isBusy = false;
    restsUntil = performance.now() + REST_MS;
    if (wanted !== current) schedule();
  };
  return {
    show(code, language) {
      wanted = { code, language };
      schedule();
    },
    stop() {
      clearTimeout(timer);
      timer = undefined;
    },
  };
}
