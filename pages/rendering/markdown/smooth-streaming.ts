// Lets the text of a reply grow evenly, though it arrives in bursts.
import { useEffect, useRef, useState } from "react";

const LOCALES = ["en-US", "zh-CN", "zh-TW", "ja-JP", "ko-KR", "de-DE", "fr-FR", "es-ES", "pt-PT", "ru-RU"];
/** Made for the first stream: it takes the browser 30 ms, which a start can do without. */
let characters: Intl.Segmenter | undefined;

/** How much of what waits is shown in the time of a frame. */
const SHARE = { streaming: 1 / 8, ended: 1 / 4 };
const FRAME_MS = 1000 / 60;
/**
 * A long text takes longer than that to draw. So many times as long the page then has for all else, such as what a
 * person types.
 */
const REST = 3;
const LONGEST_REST_MS = 500;

export interface SmoothStreamingInput {
  /** Everything received so far. */
  content: string;
  isStreaming: boolean;
  /** Between two steps, in milliseconds. */
  minDelay?: number;
}

/** Shows a text at once that doesn't go on from the last one, and everything that arrives outside a stream. */
export function useSmoothStreamingText({ content, isStreaming, minDelay = 10 }: SmoothStreamingInput): {
  displayedContent: string;
} {
  const [displayed, setDisplayed] = useState(content);
  const state = useRef({ seen: content, shown: content, frame: 0, lastStep: performance.now(), restsUntil: 0 }).current;
  const streaming = useRef(isStreaming);
  streaming.current = isStreaming;

  useEffect(() => {
    const show = (text: string) => {
      state.shown = text;
      state.lastStep = performance.now();
      setDisplayed(text);
    };
    const step = () => {
      state.frame = 0;
      const now = performance.now();
      const waiting = state.seen.length - state.shown.length;
      if (waiting > 0 && now >= state.restsUntil) {
        const share = streaming.current ? SHARE.streaming : SHARE.ended;
        const frames = Math.max(1, (now - state.lastStep) / FRAME_MS);
        const count = Math.max(1, Math.floor(waiting * (1 - (1 - share) ** frames)));
        show(state.seen.slice(0, endOfCharacter(state.seen, state.shown.length, count)));
      }
      if (state.shown !== state.seen) state.frame = requestAnimationFrame(step);
    };

    if (content !== state.seen) {
      const goesOn = content.startsWith(state.seen);
      // Restarts the clock after a pause, so that the new text also grows evenly.
      if (state.shown === state.seen) state.lastStep = performance.now();
      state.seen = content;
      if (!goesOn) show(content);
    }
    if (state.frame) return;
    if (isStreaming && state.shown !== content) {
      state.frame = requestAnimationFrame(step);
    } else if (!isStreaming && state.shown !== content) {
      show(content);
    }
  }, [content, isStreaming, state]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: it is drawn now
  useEffect(() => {
    const now = performance.now();
    const tooLong = Math.max(0, now - state.lastStep - FRAME_MS);
    state.restsUntil = Math.max(state.lastStep + minDelay, now + Math.min(tooLong * REST, LONGEST_REST_MS));
  }, [displayed, minDelay, state]);

  useEffect(() => () => cancelAnimationFrame(state.frame), [state]);
  return { displayedContent: displayed };
}

/** Where the character ends that stands so far behind the start. */
function endOfCharacter(text: string, start: number, count: number): number {
  characters ??= new Intl.Segmenter(LOCALES, { granularity: "grapheme" });
  // Longer than any single character that people see.
  const margin = 64;
  const from = start + Math.max(0, count - margin);
  const found = characters.segment(text.slice(from, start + count + margin)).containing(start + count - 1 - from)!;
  return from + found.index + found.segment.length;
}
