// Deletes a session with everything that belongs to it.
import { dirname } from "node:path";
import type { ManagedBrowser } from "../browser/managed-browser.ts";
import { removeChatsBeside } from "../chat/remove-chats.ts";
import type { WorkspaceWatcher } from "../files/workspace-watcher.ts";
import { forgetObservations } from "../media/image-checkpoint.ts";
import { forgetSessionMedia } from "../media/media-registry.ts";
import type { AgentServices } from "../run/contracts.ts";
import type { DetachedPreviews } from "../windows/detached-previews.ts";
import type { OnDemand } from "../windows/on-demand.ts";
import { removeWorkflowsOf } from "../workflow/remove-workflows.ts";

export interface SessionDeletionNeeds {
  agents: AgentServices;
  watcher: Pick<WorkspaceWatcher, "releaseFolder">;
  browser: Pick<ManagedBrowser, "forgetSession">;
  previews: OnDemand<DetachedPreviews>;
}

/** In this order. What is done stays done when a later step fails. */
const STEPS: readonly ((sessionId: string, needs: SessionDeletionNeeds) => unknown)[] = [
  // First, since it fails if a text can't be saved.
  async (id, { previews }) => (await previews.ifLoaded())?.closeBeside(id),
  (id, { agents }) => agents.agent.stopAgentAndDrain(id),
  (id, { agents }) => agents.permissions.clearSessionPending(id),
  (id, { agents }) => agents.questions.clearSessionPending(id),
  (id, { agents }) => agents.plans.clearSessionPending(id),
  (id, { agents }) => agents.agent.clearAgentQueuedMessages(id),
  (id, { browser }) => browser.forgetSession(id),
  (id, { agents }) => agents.sessions.deleteAgentSession(id),
  forgetTheRest,
  // Last, so that a session that could not be deleted keeps its chats.
  removeChatsBeside,
];

/** Only logged: the session is gone already. */
async function forgetTheRest(sessionId: string): Promise<void> {
  for (const forget of [removeWorkflowsOf, forgetSessionMedia, forgetObservations]) {
    try {
      await forget(sessionId);
    } catch (error) {
      console.warn(`[Agent 会话] 清理工作流或素材失败 (${sessionId}):`, error);
    }
  }
}

export async function deleteSession(sessionId: string, needs: SessionDeletionNeeds): Promise<void> {
  const { agents, watcher } = needs;
  const { attachedDirectories = [], attachedFiles = [] } = agents.sessions.getAgentSessionMeta(sessionId) ?? {};
  try {
    for (const step of STEPS) await step(sessionId, needs);
  } catch (error) {
    agents.sessions.unmarkAgentSessionDeleting(sessionId);
    throw error;
  }
  const folders = [...attachedDirectories, ...attachedFiles.map((file) => dirname(file))];
  for (const folder of new Set(folders)) watcher.releaseFolder(folder);
}
