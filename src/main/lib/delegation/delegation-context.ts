// Who delegates, and in which mode.
import {
  VELMORA_DEFAULT_PERMISSION_MODE,
  type VelmoraPermissionMode,
} from "@velmora/shared/config/permission-modes.ts";
import type { AgentRunTrigger } from "@velmora/shared/types/agent-session.ts";
import type { AgentServices } from "../run/contracts.ts";
import type { Delegations } from "./delegations.ts";

/** Whose delegations are meant. */
export interface Parent {
  sessionId: string;
  delegations: Delegations;
}

/** The parent's run, as it was when its tools were built. */
export interface CollaborationToolContext extends Parent {
  channelId?: string;
  modelId?: string;
  workspaceId?: string;
  permissionMode?: VelmoraPermissionMode;
  triggeredBy?: AgentRunTrigger;
}

/**
 * The mode in which the parent works now, and so the mode of its children: an agent that may only read must not write
 * through a child. A run can be in plan mode without its session's record saying so.
 */
export function getCurrentParentPermissionMode(
  { agent, sessions }: AgentServices,
  parent: Pick<CollaborationToolContext, "sessionId" | "permissionMode">,
): VelmoraPermissionMode {
  const session = sessions.getAgentSessionMeta(parent.sessionId);
  return (
    agent.getLivePermissionMode(parent.sessionId) ??
    parent.permissionMode ??
    session?.durableInput?.permissionModeOverride ??
    session?.permissionMode ??
    VELMORA_DEFAULT_PERMISSION_MODE
  );
}
