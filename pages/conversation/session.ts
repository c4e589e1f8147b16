// The current settings of a session: its workspace, the model for the next answer, and what its runs may do. The
// session's record takes precedence over the defaults. Only its mode may have been changed since.
import type { VelmoraPermissionMode } from "@velmora/shared/config/permission-modes.ts";
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { ModelChannel } from "@velmora/shared/types/model-channel.ts";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import type { Getter } from "jotai";
import { steadyAtom } from "../state/cells.ts";
import { defaultPermissionModeAtom, planModeSessionsAtom } from "../state/composer.ts";
import { defaultModelAtom, modelChannelsAtom } from "../state/models.ts";
import { sessionFamily, sessionSetAtom } from "../state/session-cells.ts";
import { currentWorkspaceIdAtom, sessionsByIdAtom, workspacesAtom } from "../state/sessions.ts";

export interface Session {
  sessionId: string;
  /** Undefined for a moment after the session was created, until the list contains it. */
  record?: AgentSessionMeta;
  channelId?: string;
  channel?: ModelChannel;
  modelId?: string;
  /** Whether any model channel has a usable model. */
  hasUsableModel: boolean;
  workspaceId?: string;
  workspace?: AgentWorkspace;
  permissionMode: VelmoraPermissionMode;
  isPlanning: boolean;
  /** Whether this is a session of the team edition, which can only be read. */
  isReadOnly: boolean;
  /** Whether its last run was interrupted, and can be resumed or cancelled. */
  isInterrupted: boolean;
}

export const sessionAtomFamily = sessionFamily((sessionId) =>
  steadyAtom<Session>(
    (get) => {
      const record = get(sessionsByIdAtom).get(sessionId);
      const channels = get(modelChannelsAtom);
      const fallback = get(defaultModelAtom);
      const channelId = record?.channelId || fallback.channelId;
      const workspaceId = (record ? record.workspaceId : get(currentWorkspaceIdAtom)) || undefined;
      const permissionMode = record?.permissionMode ?? get(defaultPermissionModeAtom);
      const channel = channels.find(({ id }) => id === channelId);
      const chosenModel = record?.modelId || fallback.modelId;
      return {
        sessionId,
        record,
        channelId,
        channel,
        modelId: chosenModel || channel?.models.find((model) => model.enabled)?.id,
        hasUsableModel: channels.some((channel) => channel.enabled && channel.models.some((model) => model.enabled)),
        workspaceId,
        workspace: get(workspacesAtom).find((workspace) => workspace.id === workspaceId),
        permissionMode,
        isPlanning: permissionMode === "plan" || get(planModeSessionsAtom).has(sessionId),
        isReadOnly: record?.teamAgentId !== undefined,
        isInterrupted: record?.durablePending === true,
      };
    },
    (a, b) => (Object.keys(a) as (keyof Session)[]).every((key) => Object.is(a[key], b[key])),
  ),
);

/** The sessions that are currently being moved to another workspace. Messages can't be sent until this is done. */
export const movingSessionIdsAtom = sessionSetAtom("view");

/** A session in which a run can be started. */
export type ReadySession = Session & { channelId: string };

export function readySession(get: Getter, sessionId: string): ReadySession | undefined {
  const session = get(sessionAtomFamily(sessionId));
  const { channelId, hasUsableModel, isReadOnly } = session;
  const isMoving = get(movingSessionIdsAtom).has(sessionId);
  return channelId && hasUsableModel && !isReadOnly && !isMoving ? { ...session, channelId } : undefined;
}
