import type { AgentSessionMeta, AgentSessionView } from "@velmora/shared/types/agent-session.ts";

/** As pages get it. The bindings to the agent loop grow with the session, and no page reads them. */
export function toSessionView({ piEntryBindings: _, ...session }: AgentSessionMeta): AgentSessionView {
  return session;
}
