// The small window that shows a dictation while another application has the focus, and keeps it.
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
  /** Null while it is not in use. */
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
      // Else the last dictation's text would be seen for a moment.
      change({});
      if (!host.panels.available()) return;
      showing = panel.show().then(
        () => change({}),
        (error) => console.warn("[语音输入] 无法显示指示窗口:", error),
      );
    },
    /** While it is being made, the focus is not where it was. */
    whenSettled: () => showing,
    setVolume(volume: number): void {
      if (current?.state !== "stopping") change({ state: "recording", volume });
    },
    setStopping: () => change({ state: "stopping", volume: 0 }),
    setTranscript: (transcript: string) => change({ transcript }),
    hide(): void {
      // Nothing moves or stays readable in the hidden page.
      change({ state: "preparing", volume: 0, transcript: "" });
      current = null;
      panel.hide();
    },
    destroy: panel.destroy,
  };
}
