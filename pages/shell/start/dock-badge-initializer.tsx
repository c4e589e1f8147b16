import { useAtom, useAtomValue } from "jotai";
import { useEffect } from "react";
import { steadyAtom } from "../../state/cells.ts";
import { setMember } from "../../state/collections.ts";
import { sessionInSightAtom } from "../../state/navigation.ts";
import { notificationsEnabledAtom } from "../../state/preferences.ts";
import { dockBadgeCountAtom, unviewedCompletionsAtom } from "../../state/runs.ts";
import { agentSessionsAtom } from "../../state/sessions.ts";

/** The sessions that the core still takes for news, although the person has looked at them since. */
const seenEndsAtom = steadyAtom(
  (get) =>
    get(agentSessionsAtom).flatMap(({ id, unseenEnd }) =>
      unseenEnd && !get(unviewedCompletionsAtom).has(id) ? [id] : [],
    ),
  (one, other) => one.join() === other.join(),
);

/**
 * Shows the number of sessions that are waiting for the person on the program's icon, and marks a session as seen when
 * its conversation is visible.
 */
export function DockBadgeInitializer() {
  const isEnabled = useAtomValue(notificationsEnabledAtom);
  const waiting = useAtomValue(dockBadgeCountAtom);
  const count = isEnabled ? waiting : 0;
  useEffect(() => {
    pageBridge.setDockBadgeCount(count).catch((error) => console.error("[Dock 角标] 同步失败:", error));
  }, [count]);

  const seen = useAtomValue(seenEndsAtom);
  useEffect(() => {
    for (const id of seen) {
      pageBridge.clearAgentCompletionState(id).catch((error) => console.error("[Dock 角标] 清除完成状态失败:", error));
    }
  }, [seen]);

  const sessionId = useAtomValue(sessionInSightAtom);
  const [unviewed, setUnviewed] = useAtom(unviewedCompletionsAtom);
  const isNews = sessionId !== null && unviewed.has(sessionId);
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs again when the visible session has news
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
  }, [sessionId, isNews, setUnviewed]);
  return null;
}
