// Keeps the list of sessions as the core has it. Nothing else writes it: who changes a session only sends the request.
import type { Events } from "@velmora/shared/channels/index.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import { atom, type Getter, type Setter } from "jotai";
import type { Store } from "jotai/vanilla";
import { toast } from "sonner";
import { getIpcErrorMessage } from "../rules/errors.ts";
import { sortSessionsByUpdated } from "../rules/session-list.ts";
import { renameSessionTabs } from "../rules/tabs.ts";
import { closeSessionsAtom } from "./close-sessions.ts";
import { setMember } from "./collections.ts";
import { follow } from "./follow.ts";
import { stoppedByUserAtom } from "./runs.ts";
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
      // With the sessions: what waits in one that was stopped must not go on.
      set(stoppedByUserAtom, (ids) => new Set([...ids, ...stopped]));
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
 * Shows what the core tells while this goes on only together with what the page makes of it. Otherwise a new session
 * would be listed before it is known as unused, and the first deleted session of a workspace would be replaced by a new
 * one there. All other sessions wait as well, so nothing long may go on in here.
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
    // Some tabs have a title of their own, which stays until the session gets another one.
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
 * A new session may also be used by phone, by a bot or by another session. Its first message notes whether it was
 * stopped.
 */
const listUsedSessionsAtom = atom(null, (get, set, sessions: AgentSessionMeta[]) => {
  const drafts = get(draftSessionIdsAtom);
  for (const { id, stoppedByUser } of sessions) {
    if (stoppedByUser !== undefined && drafts.has(id)) set(draftSessionIdsAtom, (all) => setMember(all, id, false));
  }
});
