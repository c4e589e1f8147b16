// The small window that shows a dictation in another application, which keeps the focus.
import type { DictationIndicatorState } from "@velmora/shared/types/voice-dictation.ts";
import { DICTATION_INDICATOR_TEXTS } from "@velmora/shared/utils/dictation.ts";
import { keepPanel, type PanelHost } from "../windows/kept-panel.ts";

const HEIGHT = 110;
const BOTTOM_GAP = 28;

export function createIndicator(host: PanelHost) {
  const panel = keepPanel(host, {
    kind: "indicator",
    window: "voice-dictation-indicator",
    width: 360,
    height: HEIGHT,
    top: (area) => area.y + area.height - HEIGHT - BOTTOM_GAP,
  });
  /** Null while the window isn't used. */
  let current: DictationIndicatorState | null = null;
  let showing: Promise<void> = Promise.resolve();

  function change(part: Partial<DictationIndicatorState>): void {
    if (!current) return;
    current = { ...current, ...part };
    panel.get()?.page?.send("voice-dictation:indicator-state", current);
    panel.get()?.setText(current.transcript || DICTATION_INDICATOR_TEXTS[current.state]);
  }

  return {
    show(): void {
      current = { state: "preparing", volume: 0, transcript: "" };
      // Clears the window first. Otherwise, the text of the last dictation would be visible for a moment.
      change({});
      if (!host.panels.available()) return;
      showing = panel.show().then(
        () => change({}),
        (error) => console.warn("[语音输入] 无法显示指示窗口:", error),
      );
    },
    /** Resolves when the window is there. While it is being created, the other application may lose the focus. */
    whenSettled: () => showing,
    setVolume(volume: number): void {
      if (current?.state !== "stopping") change({ state: "recording", volume });
    },
    setStopping(): void {
      if (current?.state !== "stopping") change({ state: "stopping", volume: 0 });
    },
    setTranscript: (transcript: string) => change({ transcript }),
    hide(): void {
      // Clears the hidden page, so that nothing is animated or stays readable in it.
      change({ state: "preparing", volume: 0, transcript: "" });
      current = null;
      panel.hide();
    },
    destroy: panel.destroy,
  };
}
