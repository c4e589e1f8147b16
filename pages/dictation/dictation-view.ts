import type { DictationCommitResult } from "@velmora/shared/types/voice-dictation.ts";

/** What the pages show of a dictation. */
export interface DictationView {
  status: "idle" | "recording" | "stopping" | "completed" | "error";
  message: string;
  transcript: string;
  result: DictationCommitResult | null;
  /** From 0 to 1. */
  volume: number;
}

export const IDLE_VIEW: DictationView = {
  status: "idle",
  message: "按快捷键开始语音输入",
  transcript: "",
  result: null,
  volume: 0,
};
