// If an archived work asks its person something while it runs, it comes back to the list.
import type { AgentEventHandler } from "../run/contracts.ts";
import type { SessionStore } from "../sessions/session-store.ts";
import { asksPerson } from "./pending-requests.ts";

/** Also brings back the sessions that have created it, since they stand above it in the list. */
export function bringBackAskingSessions(
  sessions: Pick<SessionStore, "getAgentSessionMeta" | "updateAgentSessionMeta">,
): AgentEventHandler {
  return (sessionId, payload) => {
    if (!asksPerson(payload)) return;
    let session = sessions.getAgentSessionMeta(sessionId);
    while (session) {
      if (session.archived) sessions.updateAgentSessionMeta(session.id, { archived: false });
      session = session.sourceDelegationId ? sessions.getAgentSessionMeta(session.parentSessionId ?? "") : undefined;
    }
  };
}
