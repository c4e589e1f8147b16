// What the page that records and the core agree on about dictation.
import type { DictationIndicatorState } from "../types/voice-dictation.ts";

export const DICTATION_SAMPLE_RATE = 16_000;

export const DICTATION_INDICATOR_TEXTS: Record<DictationIndicatorState["state"], string> = {
  preparing: "正在准备麦克风...",
  recording: "正在录音，停止后转文字",
  stopping: "正在转文字...",
};

/**
 * Returns the volume to show, from 0 to 1, for the largest sample of a piece of sound. Speech is seldom louder than a
 * quarter of the maximum.
 */
export function volumeOfPeak(peak: number): number {
  return Math.min(1, peak * 4);
}
