// Guesses the language of code for which none is given. The library for this is large and slow, so it is loaded when
// needed, and only gets the beginning of each text, once.

const MIN_RELEVANCE = 5;
const LOOKED_AT = 2000;
const REMEMBERED = 500;

const results = new Map<string, string>();
let detector: ReturnType<typeof loadDetector> | undefined;

/** The result of an earlier guess, or undefined if there was none. */
export function getDetectedLanguage(code: string): string | undefined {
  const start = code.trim().slice(0, LOOKED_AT);
  return start ? results.get(start) : "text";
}

/** Returns "text" if no language fits well. */
export async function detectCodeLanguage(code: string): Promise<string> {
  const start = code.trim().slice(0, LOOKED_AT);
  const known = getDetectedLanguage(start);
  if (known) return known;
  let language = "text";
  try {
    detector ??= loadDetector();
    const guess = (await detector).highlightAuto(start);
    if (guess.language && guess.relevance >= MIN_RELEVANCE) language = guess.language;
  } catch (error) {
    console.warn("[代码语言] 识别失败:", error);
  }
  results.set(start, language);
  if (results.size > REMEMBERED) results.delete(results.keys().next().value!);
  return language;
}

async function loadDetector() {
  const { createDetector } = await import("./language-detector.ts");
  return createDetector();
}
