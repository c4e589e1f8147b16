// Makes a workspace together with its first session: neither stays without the other.
import type { AgentSessionMeta } from "@velmora/shared/types/agent-session.ts";
import type { AgentWorkspace, CreateWorkspaceInput } from "@velmora/shared/types/workspace.ts";
import type { WorkspaceWatcher } from "../files/workspace-watcher.ts";
import type { AgentServices } from "../run/contracts.ts";
import type { RunHooks } from "../run/run-needs.ts";
import { createAgentWorkspace, deleteAgentWorkspace } from "../workspace-setup/workspace-lifecycle.ts";

interface CreationNeeds {
  agents: Pick<AgentServices, "sessions">;
  hooks: Pick<RunHooks, "bots">;
  watcher: Pick<WorkspaceWatcher, "watchFolder" | "releaseFolder">;
}

export async function createWorkspaceWithSession(
  input: CreateWorkspaceInput,
  model: { channelId?: string; modelId?: string },
  { agents, hooks, watcher }: CreationNeeds,
): Promise<{ workspace: AgentWorkspace; session: AgentSessionMeta }> {
  const workspace = await createAgentWorkspace(input);
  const { id, projectRootPath } = workspace;
  if (projectRootPath) watcher.watchFolder(projectRootPath);
  try {
    const session = agents.sessions.createAgentSession({ ...model, workspaceId: id });
    hooks.bots.ensureSessionMirror(session);
    return { workspace, session };
  } catch (error) {
    try {
      deleteAgentWorkspace(id);
      if (projectRootPath) watcher.releaseFolder(projectRootPath);
    } catch (undoing) {
      // Only logged: the person should see the first error, which says why the session could not be made.
      console.error("[项目创建] 首个会话创建失败后的项目回滚失败:", undoing);
    }
    throw error;
  }
}
