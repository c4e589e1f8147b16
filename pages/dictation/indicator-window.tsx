// The page of the dictation indicator, which is shown over other applications. It doesn't receive keys or clicks.
import type { DictationIndicatorState } from "@velmora/shared/types/voice-dictation.ts";
import { DICTATION_INDICATOR_TEXTS } from "@velmora/shared/utils/dictation.ts";
import { useEffect, useState } from "react";
import { ThemeInitializer } from "../window/theme-initializer.tsx";
import { StatusBadge } from "./status-badge.tsx";

const PREPARING: DictationIndicatorState = { state: "preparing", volume: 0, transcript: "" };
const HINTS = { preparing: "", recording: "说完后，再按一次快捷键", stopping: "" };

export default function IndicatorWindow() {
  const [{ state, volume, transcript }, setState] = useState(PREPARING);
  useEffect(() => pageBridge.onVoiceDictationIndicatorState(setState), []);
  return (
    <main className="flex h-full select-none items-center gap-5 overflow-hidden border border-ink-soft/40 bg-raised px-7">
      <ThemeInitializer />
      <div className="scale-140">
        <StatusBadge status={state === "preparing" ? "idle" : state} volume={volume} />
      </div>
      <div className="min-w-0 flex-1">
        <p role="status" className="font-medium text-sm">
          {DICTATION_INDICATOR_TEXTS[state]}
        </p>
        <p className="mt-1 line-clamp-3 break-words text-ink-soft text-xs empty:hidden">{transcript || HINTS[state]}</p>
      </div>
    </main>
  );
}
