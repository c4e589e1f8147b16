// Who delegates, and the services with which it is done. Tools are built far from where those services are made, so the
// start-up leaves them here.
import {
  VELMORA_DEFAULT_PERMISSION_MODE,
  type VelmoraPermissionMode,
} from "@velmora/shared/config/permission-modes.ts";
import type { AgentRunTrigger } from "@velmora/shared/types/agent-session.ts";
import type { AgentServices } from "../run/contracts.ts";

/** The parent's run, as it was when its tools were built. */
export interface CollaborationToolContext {
  sessionId: string;
  channelId?: string;
  modelId?: string;
  workspaceId?: string;
  permissionMode?: VelmoraPermissionMode;
  triggeredBy?: AgentRunTrigger;
}

export interface DelegationNeeds extends AgentServices {
  /** Tells every window that specialists or skills have changed. */
  notifyCapabilitiesChanged(): void;
}

let needs: DelegationNeeds | undefined;

export function setDelegationNeeds(given: DelegationNeeds): void {
  needs = given;
}

export function delegationNeeds(): DelegationNeeds {
  if (!needs) throw new Error("协作服务尚未初始化");
  return needs;
}

export const sessionOf = (sessionId: string) => delegationNeeds().sessions.getAgentSessionMeta(sessionId);

/**
 * The mode in which the parent works now, and so the mode of its children: an agent that may only read must not write
 * through a child. A run can be in plan mode without its session's record saying so.
 */
export function getCurrentParentPermissionMode(
  parent: Pick<CollaborationToolContext, "sessionId" | "permissionMode">,
): VelmoraPermissionMode {
  const session = sessionOf(parent.sessionId);
  return (
    delegationNeeds().agent.getLivePermissionMode(parent.sessionId) ??
    parent.permissionMode ??
    session?.durableInput?.permissionModeOverride ??
    session?.permissionMode ??
    VELMORA_DEFAULT_PERMISSION_MODE
  );
}
