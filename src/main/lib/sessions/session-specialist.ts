// Who answers in a session, and whether specialists can be called there.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { SpecialistSnapshot } from "@velmora/shared/types/specialist.ts";
import { isAgentMarketPreviewEnabled } from "../settings/settings-service.ts";
import { isBound } from "./team-association.ts";

/** Nothing when it runs as the main agent: a team agent's session does, and one whose record contradicts itself. */
export function resolveSessionSpecialist(session: AgentSessionMeta | undefined): SpecialistSnapshot | undefined {
  if (!session?.specialistId || isBound(session)) return undefined;
  return session.specialistSnapshot?.id === session.specialistId ? session.specialistSnapshot : undefined;
}

/** Whether the person can name specialists in this session. */
export function takesSpecialists(session: AgentSessionMeta | undefined): boolean {
  return !isBound(session) && isAgentMarketPreviewEnabled();
}

/** It is no specialist, no agent of a team, and works for no other one. */
export function isMainAgent(session: AgentSessionMeta | undefined): boolean {
  return !session?.specialistId && !session?.delegationDepth && !isBound(session);
}
