// Which specialist answers in a session, and whether the person can name specialists there.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { SpecialistSnapshot } from "@velmora/shared/types/specialist.ts";
import { isAgentMarketPreviewEnabled } from "../settings/settings-service.ts";
import { isBound } from "./team-association.ts";

/**
 * Undefined if the main agent answers. That is also so in sessions of a team's agent, and if the record contradicts
 * itself.
 */
export function resolveSessionSpecialist(session: AgentSessionMeta | undefined): SpecialistSnapshot | undefined {
  if (!session?.specialistId || isBound(session)) return undefined;
  return session.specialistSnapshot?.id === session.specialistId ? session.specialistSnapshot : undefined;
}

/** Whether the person can name specialists in this session. */
export function takesSpecialists(session: AgentSessionMeta | undefined): boolean {
  return !isBound(session) && isAgentMarketPreviewEnabled();
}

/** True if the session has no specialist, doesn't belong to a team's agent, and wasn't created by another session. */
export function isMainAgent(session: AgentSessionMeta | undefined): boolean {
  return !session?.specialistId && !session?.delegationDepth && !isBound(session);
}
