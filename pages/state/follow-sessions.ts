// Keeps the list of sessions up to date with the core. Only this file writes it. To change a session, send a request to
// the core.
import type { Events } from "@velmora/shared/channels/index.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { atom, type Getter, type Setter } from "jotai";
import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../rules/errors.ts";
import { addNews, sortSessionsByUpdated } from "../rules/session-list.ts";
import { unseenEndOf } from "../rules/session-status.ts";
import { renameSessionTabs } from "../rules/tabs.ts";
import { closeSessionsAtom } from "./close-sessions.ts";
import { setMember } from "./collections.ts";
import { follow } from "./follow.ts";
import { failedSessionIdsAtom, stoppedByUserAtom, unviewedCompletionsAtom } from "./runs.ts";
import { agentSessionsAtom, draftSessionIdsAtom, sessionsByIdAtom, sessionsReadAtom } from "./sessions.ts";
import { tabsAtom } from "./tabs.ts";

type Change = Events["agent:sessions-changed"];

export function followSessions(store: Store): () => void {
  return follow<AgentSessionMeta[], Change>(store, {
    read: pageBridge.listAgentSessions,
    listen: pageBridge.onAgentSessionsChanged,
    show({ set }, sessions) {
      set(agentSessionsAtom, sessions);
      set(listUsedSessionsAtom, sessions);
      const stopped = sessions.filter(({ stoppedByUser }) => stoppedByUser).map(({ id }) => id);
      // Updated together with the sessions, because queued messages of a stopped session must not be sent.
      set(stoppedByUserAtom, (ids) => new Set([...ids, ...stopped]));
      const byId = new Map(sessions.map((session) => [session.id, session]));
      const ended = sessions
        .filter((session) => unseenEndOf(session, byId))
        .toSorted((a, b) => a.updatedAt - b.updatedAt);
      const failed = ended.filter((session) => unseenEndOf(session, byId) === "failed").map(({ id }) => id);
      set(unviewedCompletionsAtom, (ids) => ended.reduce((news, { id }) => addNews(news, id, byId), ids));
      set(failedSessionIdsAtom, (ids) => new Set([...ids, ...failed]));
    },
    take: ({ set }, ...change) => set(takeChangeAtom, change),
    onRead(failure) {
      if (failure) toast.error(getIpcErrorMessage(failure, "工作操作未完成"));
      store.set(sessionsReadAtom, true);
    },
  });
}

const heldChangesAtom = atom<Change[]>([]);
const holdsAtom = atom(0);

/**
 * Delays changes of the session list until `work` has finished, so that both are shown together. Otherwise a new
 * session would be listed before it is marked as unused, and the first deleted session of a workspace would be replaced
 * by a new one there. This affects all sessions, so `work` must be short.
 */
export async function together<Result>(
  { get, set }: { get: Getter; set: Setter },
  work: () => Promise<Result>,
): Promise<Result> {
  set(holdsAtom, (holds) => holds + 1);
  try {
    return await work();
  } finally {
    set(holdsAtom, (holds) => holds - 1);
    if (get(holdsAtom) === 0) {
      const held = get(heldChangesAtom);
      set(heldChangesAtom, []);
      for (const change of held) set(takeChangeAtom, change);
    }
  }
}

const takeChangeAtom = atom(null, (get, set, change: Change) => {
  if (get(holdsAtom) > 0) return set(heldChangesAtom, (held) => [...held, change]);
  const [changed, removedIds] = change;
  const known = get(sessionsByIdAtom);
  for (const { id, title } of changed) {
    // Some tabs have their own title, which is kept until the session's title changes.
    if (known.has(id) && known.get(id)!.title !== title) set(tabsAtom, (tabs) => renameSessionTabs(tabs, id, title));
  }
  const replaced = new Set([...removedIds, ...changed.map(({ id }) => id)]);
  set(agentSessionsAtom, (sessions) =>
    sortSessionsByUpdated([...changed, ...sessions.filter(({ id }) => !replaced.has(id))]),
  );
  set(listUsedSessionsAtom, changed);
  if (removedIds.length > 0) set(closeSessionsAtom, removedIds, { deleted: true });
});

/**
 * Lists unused sessions after their first message, which may also come from the phone, a bot or another session.
 * `stoppedByUser` is only defined after that.
 */
const listUsedSessionsAtom = atom(null, (get, set, sessions: AgentSessionMeta[]) => {
  const drafts = get(draftSessionIdsAtom);
  for (const { id, stoppedByUser } of sessions) {
    if (stoppedByUser !== undefined && drafts.has(id)) set(draftSessionIdsAtom, (all) => setMember(all, id, false));
  }
});
