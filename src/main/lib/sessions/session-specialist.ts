// Whether a session runs as a specialist, and whether it can call others.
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
