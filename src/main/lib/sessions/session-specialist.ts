// Whether a session runs as a specialist.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { SpecialistSnapshot } from "@velmora/shared/types/specialist.ts";

/** Nothing when it runs as the main agent: a team agent's session does, and one whose record contradicts itself. */
export function resolveSessionSpecialist(session: AgentSessionMeta | undefined): SpecialistSnapshot | undefined {
  if (!session?.specialistId || session.teamAgentId) return undefined;
  return session.specialistSnapshot?.id === session.specialistId ? session.specialistSnapshot : undefined;
}
