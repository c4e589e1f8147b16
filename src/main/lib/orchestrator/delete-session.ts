// Deletes a session with everything that belongs to it.
import { dirname } from "node:path";
import { forgetBrowserSession } from "../browser/managed-browser.ts";
import type { WorkspaceWatcher } from "../files/workspace-watcher.ts";
import type { AgentServices } from "../run/contracts.ts";

export interface SessionDeletionNeeds {
  agents: AgentServices;
  watcher: Pick<WorkspaceWatcher, "releaseFolder">;
}

/** In this order. What is done stays done when a later step fails. */
const STEPS: readonly ((sessionId: string, agents: AgentServices) => unknown)[] = [
  (id, { agent }) => agent.stopAgentAndDrain(id),
  (id, { permissions }) => permissions.clearSessionPending(id),
  (id, { questions }) => questions.clearSessionPending(id),
  (id, { plans }) => plans.clearSessionPending(id),
  (id, { agent }) => agent.clearAgentQueuedMessages(id),
  (id) => forgetBrowserSession(id),
  (id, { sessions }) => sessions.deleteAgentSession(id),
];

export async function deleteSession(sessionId: string, { agents, watcher }: SessionDeletionNeeds): Promise<void> {
  const { attachedDirectories = [], attachedFiles = [] } = agents.sessions.getAgentSessionMeta(sessionId) ?? {};
  try {
    for (const step of STEPS) await step(sessionId, agents);
  } catch (error) {
    agents.sessions.unmarkAgentSessionDeleting(sessionId);
    throw error;
  }
  const folders = [...attachedDirectories, ...attachedFiles.map((file) => dirname(file))];
  for (const folder of new Set(folders)) watcher.releaseFolder(folder);
}
