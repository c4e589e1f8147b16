// Ends all that is under way for a session, and deletes it.
import { dirname } from "node:path";
import type { ManagedBrowser } from "../browser/managed-browser.ts";
import type { WorkspaceWatcher } from "../files/workspace-watcher.ts";
import type { AgentServices } from "../run/contracts.ts";
import type { DetachedPreviews } from "../windows/detached-previews.ts";
import type { OnDemand } from "../windows/on-demand.ts";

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
];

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
