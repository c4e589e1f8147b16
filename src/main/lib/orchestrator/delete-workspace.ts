// Deletes a workspace with its sessions. The person's own folder stays.
import { setImmediate } from "node:timers/promises";
import type { AgentWorkspace } from "@velmora/shared/types/workspace.ts";
import type { RunHooks } from "../run/run-needs.ts";
import { workspaceHolder } from "../tools/mcp-config.ts";
import type { McpServers } from "../tools/mcp-tools.ts";
import { deleteAgentWorkspace, requireDeletableWorkspace } from "../workspace-setup/workspace-lifecycle.ts";
import { getWorkspaceAttachedDirectories } from "../workspaces/attached-paths.ts";
import { workspacePath } from "../workspaces/workspace-paths.ts";
import { deleteSession, type SessionDeletionNeeds } from "./delete-session.ts";

type DeletionNeeds = SessionDeletionNeeds & { hooks: RunHooks; mcpServers: McpServers };

/** In this order. What is done stays done when a later step fails. */
const STEPS: readonly ((workspace: AgentWorkspace, needs: DeletionNeeds) => unknown)[] = [
  (workspace, needs) => needs.hooks.bots.removeChatBindings(workspace.id, sessionsOf(workspace, needs)),
  deleteSessions,
  ({ id }, needs) => needs.hooks.deleteWorkspaceAutomations(id),
  ({ slug }, { mcpServers }) => mcpServers.release(workspaceHolder(slug)),
  ({ id }) => deleteAgentWorkspace(id),
  // Sessions that were moved out of the workspace were still using its files.
  ({ slug }, { agents }) => agents.sessions.detachDeletedFolder(workspacePath(slug)),
];

export async function deleteWorkspaceWithSessions(workspaceId: string, needs: DeletionNeeds): Promise<void> {
  const workspace = requireDeletableWorkspace(workspaceId);
  const { agent } = needs.agents;
  if (sessionsOf(workspace, needs).some((id) => agent.isAgentSessionActive(id))) {
    throw new Error("请先停止项目里的工作，再删除本机和云端记录");
  }
  const previews = await needs.previews.ifLoaded();
  for (const id of sessionsOf(workspace, needs)) await previews?.closeBeside(id);
  const folders = getWorkspaceAttachedDirectories(workspace.slug);
  if (workspace.projectRootPath) folders.push(workspace.projectRootPath);
  for (const step of STEPS) await step(workspace, needs);
  for (const folder of folders) needs.watcher.releaseFolder(folder);
}

/** Looks for sessions anew after each deletion, because a task, a chat or a workflow may create more meanwhile. */
async function deleteSessions(workspace: AgentWorkspace, needs: SessionDeletionNeeds): Promise<void> {
  for (let [id] = sessionsOf(workspace, needs); id; [id] = sessionsOf(workspace, needs)) {
    await deleteSession(id, needs);
    // Lets other work run in between, since there may be hundreds of sessions.
    await setImmediate();
  }
}

function sessionsOf({ id }: AgentWorkspace, { agents }: SessionDeletionNeeds): string[] {
  const all = agents.sessions.listAgentSessions();
  return all.filter(({ workspaceId }) => workspaceId === id).map((session) => session.id);
}
