import type { DictationCommitResult } from "@velmora/shared/types/voice-dictation.ts";
import { atom } from "jotai";

/** What the pages show of a dictation. */
export interface DictationView {
  /** "recording" only once the microphone hears something. */
  status: "idle" | "opening" | "recording" | "stopping" | "completed" | "error";
  message: string;
  transcript: string;
  result: DictationCommitResult | null;
  /** From 0 to 1. */
  volume: number;
}

/** The state of the main window's dictation, whatever session is shown. */
export const dictationStatusAtom = atom<DictationView["status"]>("idle");

export const IDLE_VIEW: DictationView = {
  status: "idle",
  message: "按快捷键开始语音输入",
  transcript: "",
  result: null,
  volume: 0,
};
