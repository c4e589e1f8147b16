// When the rail's panel opens and closes. There are delays, so that it doesn't open whenever the pointer passes, and
// stays open while the pointer moves from the rail to the panel.
import { useEffect, useState } from "react";

const DELAYS = { open: 180, close: 40, vanish: 80 };

export type PanelPhase = "closed" | "open" | "closing";

export interface PanelControl {
  phase: PanelPhase;
  /** The pointer has entered: opens the panel after a delay, or keeps it open if it was closing. */
  hover(): void;
  /** The pointer has left. */
  leave(): void;
  openNow(): void;
  closeNow(): void;
}

export function usePanelPhases(): PanelControl {
  const [phase, setPhase] = useState<PanelPhase>("closed");
  const [actions, stop] = useState(() => createPhases(setPhase))[0];
  useEffect(() => stop, [stop]);
  return { phase, ...actions };
}

function createPhases(publish: (phase: PanelPhase) => void): [actions: Omit<PanelControl, "phase">, stop: () => void] {
  let phase: PanelPhase = "closed";
  let timer = 0;
  const stop = () => {
    clearTimeout(timer);
    timer = 0;
  };
  const enter = (next: PanelPhase) => {
    stop();
    phase = next;
    publish(next);
  };
  const later = (delay: number, run: () => void) => {
    stop();
    timer = window.setTimeout(run, delay);
  };
  const vanish = () => {
    enter("closing");
    later(DELAYS.vanish, () => enter("closed"));
  };
  const actions = {
    hover() {
      if (phase !== "closed") enter("open");
      // The timer isn't restarted, because a pointer that moves along the rail enters many markers.
      else if (!timer) later(DELAYS.open, () => enter("open"));
    },
    leave: () => (phase === "closed" ? stop() : later(DELAYS.close, vanish)),
    openNow: () => enter("open"),
    closeNow: () => enter("closed"),
  };
  return [actions, stop];
}
