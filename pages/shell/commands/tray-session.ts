import type { Store } from "jotai/vanilla";
import { reloadSessions } from "../../state/reload-sessions.ts";
import { sessionsByIdAtom } from "../../state/sessions.ts";
import { openTabAtom } from "../tabs/navigation.ts";

/** A work chosen in the tray. One that no longer exists changes nothing. */
export async function openTraySession(store: Store, chosen: { sessionId: string; title: string }): Promise<void> {
  try {
    await reloadSessions(store, { withArchived: true });
    const session = store.get(sessionsByIdAtom).get(chosen.sessionId);
    if (!session) return;
    store.set(openTabAtom, { type: "agent", sessionId: session.id, title: session.title || chosen.title });
  } catch (error) {
    console.error("[菜单栏] 打开 Agent 会话失败:", error);
  }
}
