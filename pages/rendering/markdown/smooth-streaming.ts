// Lets the text of a reply grow evenly, even though it arrives in bursts.
import { useEffect, useRef, useState } from "react";

const LOCALES = ["en-US", "zh-CN", "zh-TW", "ja-JP", "ko-KR", "de-DE", "fr-FR", "es-ES", "pt-PT", "ru-RU"];
/** Created for the first stream, because this takes 30 ms, which would delay the start. */
let characters: Intl.Segmenter | undefined;

/** The share of the waiting text that is shown in each frame. */
const SHARE = { streaming: 1 / 8, ended: 1 / 4 };
const FRAME_MS = 1000 / 60;
/**
 * If rendering a long text takes longer than a frame, the next step waits for this many times as long. So the page has
 * time for other things, such as typing.
 */
const REST = 3;
const LONGEST_REST_MS = 500;

export interface SmoothStreamingInput {
  /** Everything received so far. */
  content: string;
  isStreaming: boolean;
  /** The minimum time between two steps, in milliseconds. */
  minDelay?: number;
}

/** If the new text doesn't continue the last one, or isn't part of a stream, it is shown immediately. */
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

  // biome-ignore lint/correctness/useExhaustiveDependencies: runs after each rendering of new text
  useEffect(() => {
    const now = performance.now();
    const tooLong = Math.max(0, now - state.lastStep - FRAME_MS);
    state.restsUntil = Math.max(state.lastStep + minDelay, now + Math.min(tooLong * REST, LONGEST_REST_MS));
  }, [displayed, minDelay, state]);

  useEffect(() => () => cancelAnimationFrame(state.frame), [state]);
  return { displayedContent: displayed };
}

/** Returns the end of the character that is `count` code units after the start. */
function endOfCharacter(text: string, start: number, count: number): number {
  characters ??= new Intl.Segmenter(LOCALES, { granularity: "grapheme" });
  // More code units than any visible character has.
  const margin = 64;
  const from = start + Math.max(0, count - margin);
  const found = characters.segment(text.slice(from, start + count + margin)).containing(start + count - 1 - from)!;
  return from + found.index + found.segment.length;
}
