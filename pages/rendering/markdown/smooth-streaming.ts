// Lets the text of a reply grow evenly, though it arrives in bursts.
import { useEffect, useRef, useState } from "react";

const LOCALES = ["en-US", "zh-CN", "zh-TW", "ja-JP", "ko-KR", "de-DE", "fr-FR", "es-ES", "pt-PT", "ru-RU"];
/** Made for the first stream: it takes the browser 30 ms, which a start can do without. */
let characters: Intl.Segmenter | undefined;

/** How much of what waits is shown at one step. */
const SHARE = { streaming: 1 / 8, ended: 1 / 4 };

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
  const state = useRef({ seen: content, shown: content, waiting: [] as string[], frame: 0, lastStep: 0 }).current;
  const streaming = useRef(isStreaming);
  streaming.current = isStreaming;

  useEffect(() => {
    const show = (text: string) => {
      state.shown = text;
      setDisplayed(text);
    };
    const step = (time: number) => {
      state.frame = 0;
      if (state.waiting.length > 0 && time - state.lastStep >= minDelay) {
        const share = streaming.current ? SHARE.streaming : SHARE.ended;
        const count = Math.max(1, Math.floor(state.waiting.length * share));
        show(state.shown + state.waiting.splice(0, count).join(""));
        state.lastStep = time;
      }
      if (state.waiting.length > 0) state.frame = requestAnimationFrame(step);
    };

    if (content !== state.seen) {
      if (content.startsWith(state.seen)) {
        characters ??= new Intl.Segmenter(LOCALES, { granularity: "grapheme" });
        for (const { segment } of characters.segment(content.slice(state.seen.length))) state.waiting.push(segment);
      } else {
        state.waiting = [];
        show(content);
      }
      state.seen = content;
    }
    if (state.frame) return;
    if (isStreaming && state.waiting.length > 0) {
      state.frame = requestAnimationFrame(step);
    } else if (!isStreaming && state.shown !== content) {
      state.waiting = [];
      show(content);
    }
  }, [content, isStreaming, minDelay, state]);

  useEffect(() => () => cancelAnimationFrame(state.frame), [state]);
  return { displayedContent: displayed };
}
