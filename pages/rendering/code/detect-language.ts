// Guesses the language of code that names none. The guesser is large and slow: it is loaded when first needed, and
// looks only at the beginning of a text, once.

const MIN_RELEVANCE = 5;
const LOOKED_AT = 2000;
const REMEMBERED = 500;

const results = new Map<string, string>();
let detector: ReturnType<typeof loadDetector> | undefined;

/** What an earlier guess said; undefined without one. */
export function getDetectedLanguage(code: string): string | undefined {
  const start = code.trim().slice(0, LOOKED_AT);
  return start ? results.get(start) : "text";
}

/** "text" when nothing fits well. */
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
