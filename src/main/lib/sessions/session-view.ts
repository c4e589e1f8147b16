import type { AgentSessionMeta, AgentSessionView } from "@velmora/shared/types/agent-session.ts";

/**
 * The record as pages get it, without the ids of the agent loop's entries: there are many in a long session, and no
 * page needs them.
 */
export function toSessionView({ piEntryBindings: _, ...session }: AgentSessionMeta): AgentSessionView {
  return session;
}
