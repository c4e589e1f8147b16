import { useSetAtom } from "jotai";
import { useEffect } from "react";
import { applyBrowserChangeAtom } from "./cells.ts";

/** Receives the state of every browser from the core, and loads the state of the session that is shown. */
export function useBrowserStateIntake(sessionId: string): void {
  const apply = useSetAtom(applyBrowserChangeAtom);
  useEffect(() => pageBridge.onAgentBrowserStateChanged(apply), [apply]);
  useEffect(() => {
    if (!sessionId) return;
    let isWanted = true;
    pageBridge.getAgentBrowserState(sessionId).then(
      (state) => isWanted && state && apply(state),
      // If loading fails, the panel doesn't change.
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [sessionId, apply]);
}
