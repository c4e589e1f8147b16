import { useSetAtom } from "jotai";
import { useEffect } from "react";
import { applyBrowserChangeAtom } from "./cells.ts";

/** Hears what the core says of every browser, and asks for that of the session that comes into view. */
export function useBrowserStateIntake(sessionId: string): void {
  const apply = useSetAtom(applyBrowserChangeAtom);
  useEffect(() => pageBridge.onAgentBrowserStateChanged(apply), [apply]);
  useEffect(() => {
    if (!sessionId) return;
    let isWanted = true;
    pageBridge.getAgentBrowserState(sessionId).then(
      (state) => isWanted && state && apply(state),
      // The panel stays as it is.
      () => {},
    );
    return () => {
      isWanted = false;
    };
  }, [sessionId, apply]);
}
