import type { Getter, Setter } from "jotai";
import { joinReloadedSessions } from "../rules/session-list.ts";
import { agentSessionsAtom, deletedSessionIdsAtom } from "./sessions.ts";

/**
 * The one way to read the list of works again. It merges: a work that was made meanwhile keeps its record. It rejects
 * with the bridge's error and then changes nothing.
 */
export async function reloadSessions(
  store: { get: Getter; set: Setter },
  { withArchived = false } = {},
): Promise<void> {
  const fetched = await (withArchived ? pageBridge.listAgentSessions() : pageBridge.listActiveAgentSessions());
  const deletedIds = store.get(deletedSessionIdsAtom);
  store.set(agentSessionsAtom, (local) => joinReloadedSessions(local, fetched, { withArchived, deletedIds }));
}
