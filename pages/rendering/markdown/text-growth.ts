// Tells the parts of a text whether it is still being written. Slow work, such as guessing a programming language,
// waits until the end.
import { createContext, useEffect, useRef, useState } from "react";

export const TextIsGrowingContext = createContext(false);

const SETTLING_MS = 300;

/** False at first, because a text from the history is complete. */
export function useIsGrowing(text: string): boolean {
  const [settledText, setSettledText] = useState(text);
  const latest = useRef(text);
  useEffect(() => {
    latest.current = text;
    const timer = setTimeout(() => setSettledText(latest.current), SETTLING_MS);
    return () => clearTimeout(timer);
  }, [text]);
  return settledText !== text;
}
