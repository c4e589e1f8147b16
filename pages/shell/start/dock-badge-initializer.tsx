import { useAtomValue, useSetAtom } from "jotai";
import { useEffect } from "react";
import { setMember } from "../../state/collections.ts";
import { notificationsEnabledAtom } from "../../state/preferences.ts";
import { dockBadgeCountAtom, unviewedCompletionsAtom } from "../../state/runs.ts";
import { currentAgentSessionIdAtom } from "../../state/sessions.ts";

/**
 * Shows the number of sessions that are waiting for the person on the program's icon, and marks a session as seen when
 * it is opened.
 */
export function DockBadgeInitializer() {
  const isEnabled = useAtomValue(notificationsEnabledAtom);
  const waiting = useAtomValue(dockBadgeCountAtom);
  const count = isEnabled ? waiting : 0;
  useEffect(() => {
    pageBridge.setDockBadgeCount(count).catch((error) => console.error("[Dock 角标] 同步失败:", error));
  }, [count]);

  const sessionId = useAtomValue(currentAgentSessionIdAtom);
  const setUnviewed = useSetAtom(unviewedCompletionsAtom);
  useEffect(() => {
    const markSeen = () => {
      if (sessionId && document.hasFocus()) setUnviewed((ids) => setMember(ids, sessionId, false));
    };
    markSeen();
    window.addEventListener("focus", markSeen);
    document.addEventListener("visibilitychange", markSeen);
    return () => {
      window.removeEventListener("focus", markSeen);
      document.removeEventListener("visibilitychange", markSeen);
    };
  }, [sessionId, setUnviewed]);
  return null;
}
