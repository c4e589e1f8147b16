import { useCallback, useEffect, useRef, useState } from "react";

const OPEN_DELAY = 600;
const LEAVE_DELAY = 160;
const EXIT_DURATION = 90;

/**
 * Opens after the pointer has been on a row for a moment, and closes shortly after it has left both the row and the
 * panel.
 */
export function useHoverIntent() {
  const [phase, setPhase] = useState<"closed" | "open" | "leaving">("closed");
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const after = useCallback((delay: number, step: () => void) => {
    clearTimeout(timer.current);
    timer.current = setTimeout(step, delay);
  }, []);

  const closeNow = useCallback(() => {
    clearTimeout(timer.current);
    setPhase("closed");
  }, []);
  const restOnRow = useCallback(() => {
    setPhase("closed");
    after(OPEN_DELAY, () => setPhase("open"));
  }, [after]);
  const stay = useCallback(() => {
    clearTimeout(timer.current);
    setPhase("open");
  }, []);
  const leave = useCallback(() => {
    after(LEAVE_DELAY, () => {
      setPhase("leaving");
      after(EXIT_DURATION, closeNow);
    });
  }, [after, closeNow]);
  useEffect(() => () => clearTimeout(timer.current), []);

  return { isOpen: phase !== "closed", isLeaving: phase === "leaving", restOnRow, stay, leave, closeNow };
}
